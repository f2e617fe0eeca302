import type { OpenParams } from '../backend-client/descriptors.ts';
import { bridge } from '../bridge/bridge.ts';
import type { ArtifactVersionRef } from '../records/artifact.ts';
import type { OkAnswer } from '../records/host-answer.ts';
import type { ModelProvider } from '../records/provider.ts';
import type { ById } from './params.ts';

type MediaKind = 'image' | 'video';
type CanvasPlace = { partition: string; url: string };
type CanvasArtifact = ArtifactVersionRef & { expected_revision?: number };

export interface MediaJob {
  id: string;
  kind: MediaKind;
  /** "queued", "running", or a final state. */
  status: string;
  conversationId?: string;
  managedBinding?: unknown;
  count: number;
  results: { path: string }[];
}

interface MediaPrompt {
  prompt: string;
  ratio?: string;
  resolution?: string;
  duration?: number;
}

type QuoteRequest = MediaPrompt & { profileId: string; count: number };
type References = { files?: string[]; skillNames?: string[] };

export const mediaStudio = {
  assets: okProvider<{ path: string }[]>('media.assets'),
  importAssets: okProvider<{ path: string }[], { paths: string[] }>('media.importAssets'),
  quote: okProvider<unknown, QuoteRequest>('media.quote'),
  optimizePrompt: okProvider<{ prompt: string }, MediaPrompt & References & { kind: MediaKind; language: string }>(
    'media.optimizePrompt',
  ),
  saveMany: okProvider<unknown, { sources: string[] }>('media.saveMany'),
  saveAs: okProvider<unknown, { source: string; name?: string }>('media.saveAs'),
  cancel: okProvider<unknown, ById>('media.cancel'),
  discover: okProvider<unknown, OpenParams>('media.discover'),
  /** Answers the image as a data URL. */
  preview: okProvider<string, { path: string }>('media.preview'),
  reasoning: okProvider<unknown, { model: unknown; effort: string }>('media.reasoning'),
  profiles: okProvider<unknown[]>('media.profiles'),
  saveProfile: okProvider<unknown, OpenParams>('media.saveProfile'),
  importProfiles: okProvider<unknown[], { source?: string }>('media.importProfiles'),
  removeProfile: okProvider<unknown, ById>('media.removeProfile'),
  generate: okProvider<MediaJob, QuoteRequest & References & { conversationId?: string }>('media.generate'),
  jobs: okProvider<MediaJob[]>('media.jobs'),
  resume: okProvider<unknown, ById>('media.resume'),
  download: okProvider<unknown, ById & { index: number }>('media.download'),
};

export const canvasEngine = {
  open: okProvider<CanvasPlace, { providers: ModelProvider[] }>('canvas.engine.open'),
  openArtifact: okProvider<CanvasPlace, CanvasArtifact>('canvas.engine.open-artifact'),
  publishArtifact: okProvider<{ unchanged?: boolean }, CanvasArtifact>('canvas.engine.publish-artifact'),
};

function okProvider<Data, Params = void>(name: string) {
  return bridge.buildProvider<OkAnswer<Data>, Params>(name);
}
