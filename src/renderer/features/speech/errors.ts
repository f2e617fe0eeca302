import type { TFunction } from 'i18next';
import { errorMessage } from '../../../common/values.ts';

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
}

const KIND_OF_EXCEPTION: Record<string, SpeechErrorKind> = {
  NotAllowedError: 'permission-denied',
  SecurityError: 'permission-denied',
  NotFoundError: 'audio-capture',
  DevicesNotFoundError: 'audio-capture',
  AbortError: 'aborted',
};

const KIND_OF_CODE: [RegExp, SpeechErrorKind][] = [
  [/STT_(OPENAI_NOT_CONFIGURED|DEEPGRAM_NOT_CONFIGURED|DISABLED)/, 'not-configured'],
  [/STT_FILE_TOO_LARGE/, 'file-too-large'],
  [/STT_NETWORK_ERROR/, 'network'],
  [/STT_ABORTED/, 'aborted'],
  [/STT_REQUEST_FAILED/, 'transcription-failed'],
];

export function classifySpeechError(error: unknown): SpeechError {
  if (error instanceof DOMException) return { errorCode: KIND_OF_EXCEPTION[error.name] ?? 'unknown' };
  const message = errorMessage(error);
  const [, errorCode = 'unknown'] = KIND_OF_CODE.find(([code]) => code.test(message)) ?? [];
  return { errorCode, errorMessage: /^STT_REQUEST_FAILED:(.*)/s.exec(message)?.[1]?.trim() };
}

export function describeSpeechError({ errorCode, errorMessage }: SpeechError, t: TFunction): string {
  const text = t(getSpeechErrorMessageKey(errorCode));
  return errorMessage ? `${text}: ${errorMessage}` : text;
}

function getSpeechErrorMessageKey(kind: SpeechErrorKind): string {
  return `conversation.chat.speech.${MESSAGE_KEYS[kind]}`;
}
