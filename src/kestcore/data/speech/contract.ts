export interface SpeechAccess {
  /** Without a slash at its end. */
  baseUrl: string;
  key: string;
  model: string;
  /** Empty for automatic. */
  language: string;
  prompt: string;
}

/** How one live transcription goes, as the provider's messages tell it. */
export interface LiveListener {
  ready(): void;
  partial(text: string): void;
  final(text: string): void;
  done(): void;
  failed(reason: string): void;
}

/** One provider's words on an open socket. */
export interface LiveDialogue {
  opened(): void;
  received(message: unknown): void;
  audio(pcm: Buffer): void;
  /** No more audio comes. */
  finish(): void;
  closed?(code: number): void;
}

export interface SpeechProvider {
  authorize(key: string): Record<string, string>;
  describeUpload(access: SpeechAccess, audio: File): { url: string; body: FormData | File };
  /** Nothing when the answer holds no transcript. */
  readTranscript(answer: unknown): string | undefined;
  getLiveUrl(access: SpeechAccess): string;
  beginDialogue(access: SpeechAccess, send: (message: Buffer | object) => void, listener: LiveListener): LiveDialogue;
}
