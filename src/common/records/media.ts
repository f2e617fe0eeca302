export type MediaKind = 'image' | 'video';
export type MediaPlatform = 'ark' | 'compatible';

export const MEDIA_RATIOS = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16'] as const;
export const MAX_REFERENCES = 4;
export const MAX_IMAGE_COUNT = 5;

/** How a service is spoken to. A field names a place in its answer, such as "data.0.url"; "|" separates several. */
export interface MediaInterface {
  /** "openai" uploads references as a form; "json" has them in the template, as data URLs. */
  protocol: 'openai' | 'json';
  createPath: string;
  /** Takes the place of `createPath` when there are references. */
  editPath: string;
  /** With ":task_id". Empty when the first answer holds the result. */
  queryPath: string;
  resultField: string;
  statusField: string;
  /** JSON with placeholders such as "{{prompt}}". */
  requestTemplate: string;
  /** The least and the most, in seconds. */
  durationRange: [number, number];
  supportsReferenceImage: boolean;
  supportsReferenceVideo: boolean;
  supportsReferenceAudio: boolean;
}

interface ProfileFields extends MediaInterface {
  name: string;
  kind: MediaKind;
  platform: MediaPlatform;
  baseUrl: string;
  model: string;
  enabled: boolean;
}

/** A model of an image or video service, as windows see it. */
export interface MediaProfile extends ProfileFields {
  id: string;
  hasKey: boolean;
}

export interface MediaProfileDraft extends ProfileFields {
  id?: string;
  /** Empty keeps the saved one, as long as the server stays the same. */
  apiKey: string;
}

export interface MediaRequest {
  /** A name that the window gives to the job. Who asks twice under the same gets one job. */
  id?: string;
  profileId: string;
  prompt: string;
  /** The ratio follows the first reference; without one it is a square. */
  automaticRatio?: boolean;
  files?: string[];
  ratio?: string;
  resolution?: string;
  count?: number;
  /** Seconds. */
  duration?: number;
  generateAudio?: boolean;
  cameraFixed?: boolean;
  referenceMode?: 'auto' | 'first_frame' | 'first_last';
  conversationId?: string;
  skillNames?: string[];
}

/** The price of a request on the account. */
export interface MediaQuote {
  credits: number;
  affordable: boolean;
}

export interface MediaResult {
  path: string;
  mime: string;
}

export interface MediaJob {
  id: string;
  kind: MediaKind;
  conversationId?: string;
  profileId: string;
  model: string;
  prompt: string;
  /** The studio's copies of its references. */
  files?: string[];
  ratio: string;
  resolution?: string;
  /** Seconds, of a video. */
  duration?: number;
  count: number;
  /** What the account was told that it would cost. */
  estimatedCredits?: number;
  /** What it has cost, and which balance has paid, once it is completed. Not every service tells. */
  actualCredits?: number;
  funding?: 'plan' | 'wallet';
  createdAt: number;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'interrupted';
  /** In the order of their arrival. */
  results: MediaResult[];
  /** Something is left to order or to fetch. */
  canResume?: boolean;
  error?: string;
  /** Only of a job that an agent started on the account. */
  managedBinding?: {
    /** The turn. */
    runId: string;
    /** The copies in the conversation's workspace, by the index of their result. */
    exports?: { path: string; checksum: string }[];
  };
}

export interface PromptRequest
  extends Pick<MediaRequest, 'prompt' | 'files' | 'ratio' | 'resolution' | 'duration' | 'skillNames'> {
  kind: MediaKind;
  language: string;
}

export interface OptimizedPrompt {
  prompt: string;
  model: string;
  referencesUsed: number;
  referencesIgnored: number;
}

export function isJobBusy({ status }: Pick<MediaJob, 'status'>): boolean {
  return status === 'queued' || status === 'running';
}
