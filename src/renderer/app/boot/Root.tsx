import type { ReactNode } from 'react';
import { SWRConfig } from 'swr';
import { AuthProvider } from '../../base/auth/AuthProvider.tsx';
import { UiConfigProvider } from '../../base/kit/UiConfigProvider.tsx';
import { FailedViewContext, LazyBoundary } from '../../base/react/lazy-view.ts';
import { ThemeProvider } from '../../base/theme/ThemeProvider.tsx';
import { FailedView } from '../../base/widgets/FailedView.tsx';
import { FeedbackProvider } from '../../features/feedback/FeedbackProvider.tsx';
import { FilePickerHolder } from '../../features/file-picker/FilePickerHolder.tsx';
import { PreviewProvider } from '../../state/preview-tabs/PreviewProvider.tsx';
import { RuntimeStatusListener } from '../runtime-status/RuntimeStatusListener.tsx';
import { BackendStartingView } from '../startup/BackendStartingView.tsx';
import { BackendStartupFailureScreen } from '../startup/BackendStartupFailureScreen.tsx';
import { BackendStartupGate } from '../startup/BackendStartupGate.tsx';
import { GpuAutoDisableNotice } from '../startup/GpuAutoDisableNotice.tsx';
import { AppRoutesGate } from './AppRoutesGate.tsx';

const QUERY_OPTIONS = { revalidateOnFocus: false };

export function Root() {
  return (
    <UiConfigProvider>
      <FailedViewContext value={FailedView}>
        {/* The last resort: an error that nothing below has caught would leave the page blank. */}
        <LazyBoundary>
          <BackendStartupGate
            renderStarting={() => <BackendStartingView />}
            renderFailure={(failure) => <BackendStartupFailureScreen failure={failure} />}
            renderApplication={() => (
              <RootProviders>
                <AppRoutesGate />
              </RootProviders>
            )}
          />
        </LazyBoundary>
      </FailedViewContext>
    </UiConfigProvider>
  );
}

function RootProviders({ children }: { children: ReactNode }) {
  return (
    <SWRConfig value={QUERY_OPTIONS}>
      <AuthProvider>
        <ThemeProvider>
          <FilePickerHolder />
          <PreviewProvider>
            <FeedbackProvider>
              <RuntimeStatusListener />
              <GpuAutoDisableNotice />
              {children}
            </FeedbackProvider>
          </PreviewProvider>
        </ThemeProvider>
      </AuthProvider>
    </SWRConfig>
  );
}
