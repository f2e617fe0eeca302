import { bridge } from '../bridge/bridge.ts';
import type { Artifact, ArtifactVersionRef } from '../records/artifact.ts';
import type { OkAnswer } from '../records/host-answer.ts';
import type {
  MediaJob,
  MediaProfile,
  MediaProfileDraft,
  MediaQuote,
  MediaRequest,
  OptimizedPrompt,
  PromptRequest,
} from '../records/media.ts';
import type { ModelSelection } from '../records/model.ts';
import type { ModelProvider } from '../records/provider.ts';
import type { ById } from './params.ts';

export type CanvasPlace = { partition: string; url: string };
export type CanvasPicture = { path: string; name: string };
export type CanvasArtifact = ArtifactVersionRef & { expected_revision: number };

export const mediaStudio = {
  assets: okProvider<{ path: string }[]>('media.assets'),
  importAssets: okProvider<{ path: string }[], { paths: string[] }>('media.importAssets'),
  /** Null unless the account pays. */
  quote: okProvider<MediaQuote | null, MediaRequest>('media.quote'),
  optimizePrompt: okProvider<OptimizedPrompt, PromptRequest>('media.optimizePrompt'),
  /** This and the next answer where they saved, or null when the person cancelled. */
  saveMany: okProvider<string[] | null, { sources: string[] }>('media.saveMany'),
  saveAs: okProvider<string | null, { source: string; name?: string }>('media.saveAs'),
  cancel: okProvider<MediaJob, ById>('media.cancel'),
  discover: okProvider<string[], Pick<MediaProfileDraft, 'id' | 'baseUrl' | 'apiKey'>>('media.discover'),
  /** Answers the image as a data URL. */
  preview: okProvider<string, { path: string }>('media.preview'),
  reasoning: okProvider<ModelSelection, { model: ModelSelection; effort: string }>('media.reasoning'),
  profiles: okProvider<MediaProfile[]>('media.profiles'),
  saveProfile: okProvider<MediaProfile, MediaProfileDraft>('media.saveProfile'),
  /** Answers the profiles that were new. */
  importProfiles: okProvider<MediaProfile[], { source?: string }>('media.importProfiles'),
  removeProfile: okProvider<void, ById>('media.removeProfile'),
  generate: okProvider<MediaJob, MediaRequest>('media.generate'),
  /** The jobs of one conversation, or all. */
  jobs: okProvider<MediaJob[], { conversationId: string } | undefined>('media.jobs'),
  resume: okProvider<MediaJob, ById>('media.resume'),
  /** Answers the path of the copy in the downloads folder. */
  download: okProvider<string, ById & { index: number }>('media.download'),
};

export const canvasEngine = {
  open: okProvider<CanvasPlace, { providers: ModelProvider[] }>('canvas.engine.open'),
  openArtifact: okProvider<CanvasPlace, ArtifactVersionRef>('canvas.engine.open-artifact'),
  /** Opens the person's own canvas with this picture on it. */
  openPicture: okProvider<CanvasPlace, CanvasPicture>('canvas.engine.open-picture'),
  publishArtifact: okProvider<{ artifact: Artifact; unchanged: boolean }, CanvasArtifact>(
    'canvas.engine.publish-artifact',
  ),
};

function okProvider<Data, Params = void>(name: string) {
  return bridge.buildProvider<OkAnswer<Data>, Params>(name);
}
