import { createContext, use } from 'react';
import { tellViewFailure } from '../../base/widgets/FailedView.tsx';
import type { FeedbackDiagnosticsContext } from './route.ts';

export interface FeedbackOpenOptions {
  /** The tag of the module that is chosen at first. */
  module?: string;
  tags?: Record<string, string>;
  extra?: Record<string, unknown>;
  diagnosticsContext?: FeedbackDiagnosticsContext;
  diagnosticsProfiles?: string[];
  /** Takes a picture of the window before the dialog covers it. */
  autoScreenshot?: boolean;
}

interface Feedback {
  /** Resolves when the dialog is open. */
  openFeedback(options?: FeedbackOpenOptions): Promise<void>;
}

export const FeedbackContext = createContext<Feedback>({ openFeedback: async () => {} });

export function useFeedback(): Feedback {
  return use(FeedbackContext);
}

export function logOpeningFailure(error: unknown): void {
  console.error('[FeedbackButton] Failed to open feedback:', error);
  tellViewFailure(error);
}
