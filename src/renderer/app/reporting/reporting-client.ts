import {
  BrowserClient,
  dedupeIntegration,
  defaultStackParser,
  type Event,
  getCurrentScope,
  globalHandlersIntegration,
  linkedErrorsIntegration,
} from '@sentry/browser';
import { getHostApi } from '../../../common/host-interface.ts';

export { captureMessage } from '@sentry/browser';

const SECONDARY_TEXTS = ['Failed to fetch', 'window.__backendPort', '__backendPort unset'];

// Without breadcrumbs, which would record what was clicked, typed and logged.
const client = new BrowserClient({
  // The client needs an address to work at all; only the host knows the real one.
  dsn: 'http://host@127.0.0.1/0',
  integrations: [globalHandlersIntegration(), linkedErrorsIntegration(), dedupeIntegration()],
  stackParser: defaultStackParser,
  sendClientReports: false,
  transport: () => ({ send: async () => ({}), flush: async () => true }),
  beforeSend: handToHost,
});
getCurrentScope().setClient(client);
client.init();

function handToHost({ message, level, exception, tags }: Event): null {
  const texts = [message, ...(exception?.values ?? []).map(({ value }) => value)];
  const isSecondary =
    globalThis.__backendStartupFailed && texts.some((text) => SECONDARY_TEXTS.some((each) => text?.includes(each)));
  const report = { message, level, exception, platform: 'javascript', tags: { ...tags, 'event.process': 'renderer' } };
  // A rejection would be the next error to report.
  if (!isSecondary)
    getHostApi()
      ?.reportError?.(report)
      .catch(() => {});
  return null;
}
