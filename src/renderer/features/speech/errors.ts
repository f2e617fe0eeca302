/*
 * Sorts whatever went wrong in a dictation into a fixed set of kinds, and puts a kind into
 * translated words. Browser exceptions are told apart by their name, everything else by a code
 * found in its message. The result also says whether another try may help.
 */
import type { TFunction } from 'i18next';
import { errorMessage as wordsOf } from '../../../common/values.ts';

const MESSAGE_KEYS = {
  'audio-capture': 'audioCaptureError',
  'empty-transcript': 'emptyTranscript',
  'file-too-large': 'fileTooLarge',
  network: 'networkError',
  'not-configured': 'notConfigured',
  'permission-denied': 'permissionDenied',
  'recording-unsupported': 'recordingUnsupported',
  'transcription-failed': 'transcriptionFailed',
  aborted: 'genericError',
  unknown: 'genericError',
};

type SpeechErrorKind = keyof typeof MESSAGE_KEYS;

export interface SpeechError {
  errorCode: SpeechErrorKind;
  errorMessage?: string;
  /** Trying again may help. */
  isPassing?: boolean;
}

const KIND_OF_EXCEPTION: Record<string, SpeechErrorKind> = {
  NotAllowedError: 'permission-denied',
  SecurityError: 'permission-denied',
  NotFoundError: 'audio-capture',
  DevicesNotFoundError: 'audio-capture',
  AbortError: 'aborted',
};

/**
 * Tried from top to bottom, anywhere in the message; the first match decides.
 */
const KIND_OF_CODE: [RegExp, SpeechErrorKind][] = [
  [/STT_(OPENAI_NOT_CONFIGURED|DEEPGRAM_NOT_CONFIGURED|DISABLED)/, 'not-configured'],
  [/STT_FILE_TOO_LARGE/, 'file-too-large'],
  [/STT_NETWORK_ERROR/, 'network'],
  [/STT_ABORTED/, 'aborted'],
  [/STT_(REQUEST_FAILED|UNAVAILABLE)/, 'transcription-failed'],
];

export function classifySpeechError(error: unknown): SpeechError {
  if (error instanceof DOMException) return { errorCode: KIND_OF_EXCEPTION[error.name] ?? 'unknown' };
  const message = wordsOf(error);
  const [, errorCode = 'unknown'] = KIND_OF_CODE.find(([code]) => code.test(message)) ?? [];
  // The detail counts only when the code begins the message: 'STT_UNAVAILABLE: busy' gives
  // 'transcription-failed' with the detail 'busy', and is passing. 'STT_REQUEST_FAILED: busy'
  // gives the same words but is not passing.
  const [, errorMessage] = /^STT_(?:REQUEST_FAILED|UNAVAILABLE):\s*(.*)/s.exec(message) ?? [];
  return { errorCode, errorMessage, isPassing: /^STT_(NETWORK_ERROR|UNAVAILABLE)/.test(message) };
}

export function describeSpeechError({ errorCode, errorMessage }: SpeechError, t: TFunction): string {
  const text = t(getSpeechErrorMessageKey(errorCode));
  return errorMessage ? `${text}: ${errorMessage}` : text;
}

function getSpeechErrorMessageKey(kind: SpeechErrorKind): string {
  return `conversation.chat.speech.${MESSAGE_KEYS[kind]}`;
}
