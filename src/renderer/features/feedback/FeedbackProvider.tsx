/*
 * Provides the function that opens the bug report dialog, and renders that dialog after the
 * children. An opening loads the dialog's code and takes the picture in parallel, then stores the
 * component and the opening. The dialog is visible as long as an opening is stored, and cancelling
 * clears it.
 */
import { type ComponentType, type ReactNode, useMemo, useState } from 'react';
import { authStore, hasSessionLapsed } from '../../base/auth/session.ts';
import { fetchCode } from '../../base/react/fetch-code.ts';
import { useStore } from '../../base/react/store.ts';
import type { BugReportModalProps } from './dialog/BugReportModal.tsx';
import { getCurrentRoute, parseRouteContext } from './route.ts';
import { captureWindowScreenshot, type WindowScreenshot } from './screenshot.ts';
import { FeedbackContext, type FeedbackOpenOptions } from './use-feedback.ts';

interface Opening extends FeedbackOpenOptions {
  route: string | undefined;
  screenshots: WindowScreenshot[];
}

export function FeedbackProvider({ children }: { children: ReactNode }) {
  // Fetched by the first opening, which thus also gets the failure of a fetch.
  const [BugReportModal, setModal] = useState<ComponentType<BugReportModalProps>>();
  const [opening, setOpening] = useState<Opening>();
  // Above the login it would be for others.
  const hasLapsed = useStore(authStore, hasSessionLapsed);

  // The empty dependencies keep the context value one and the same object, so opening the dialog
  // does not render its consumers again. That works because the function uses only its argument,
  // imports and state setters.
  const feedback = useMemo(
    () => ({
      async openFeedback(options: FeedbackOpenOptions = {}): Promise<void> {
        // Read before the first await, so that navigating during the load cannot change what the
        // report refers to.
        const route = getCurrentRoute();
        const ofRoute = parseRouteContext(route);
        // The caller's values win over those of the route.
        const diagnosticsContext = ofRoute ? { ...ofRoute, ...options.diagnosticsContext } : options.diagnosticsContext;
        const [dialog, screenshot] = await Promise.all([
          fetchCode(() => import('./dialog/BugReportModal.tsx')),
          options.autoScreenshot ? captureWindowScreenshot() : undefined,
        ]);
        const next = { ...options, diagnosticsContext, route, screenshots: screenshot ? [screenshot] : [] };
        // React calls a function given to a setter as an updater, so the component is wrapped in
        // one that returns it.
        setModal(() => dialog.BugReportModal);
        // The second click of a double click must not replace the picture with one of the dialog.
        setOpening((current) => current ?? next);
      },
    }),
    [],
  );

  return (
    <FeedbackContext value={feedback}>
      {children}
      {BugReportModal && !hasLapsed && (
        <BugReportModal
          visible={opening !== undefined}
          defaultModule={opening?.module}
          prefilledScreenshots={opening?.screenshots}
          onCancel={() => setOpening(undefined)}
        />
      )}
    </FeedbackContext>
  );
}
