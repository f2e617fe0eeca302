import type { RuntimeStatus } from '../../../common/records/application.ts';

const INSTALLATION_INTEGRITY_FAILURE_KINDS = [
  'bundled_resource_missing',
  'bundled_resource_invalid',
  'validation_failed',
];
const INSTALLATION_INTEGRITY_REPORT_DELAY_MS = 15_000;

interface TrackerOptions {
  showDialog(event: RuntimeStatus): { close(): void };
  report(event: RuntimeStatus): void;
}

interface Failure {
  event: RuntimeStatus;
  close(): void;
  /** Until it has been reported. */
  timer?: ReturnType<typeof setTimeout>;
}

export function isIntegrityFailure({ phase, failure_kind = 'unknown' }: RuntimeStatus): boolean {
  return phase === 'failed' && INSTALLATION_INTEGRITY_FAILURE_KINDS.includes(failure_kind);
}

export function getRuntimeResourceLabel({ resource, resource_id }: RuntimeStatus, t: (key: string) => string): string {
  if (resource === 'node') return t('settings.runtimeResource.node');
  if (resource_id === 'codex-acp') return t('settings.runtimeResource.codexAcp');
  return t(`settings.runtimeResource.${resource_id === 'claude-agent-acp' ? 'claudeAgentAcp' : 'acpTool'}`);
}

/** One dialog for each damaged component, until it is ready again; one report, unless that happens soon. */
export function createRuntimeIntegrityTracker({ showDialog, report }: TrackerOptions) {
  const failures = new Map<string, Failure>();

  function reportOnce(failure: Failure): void {
    if (failure.timer === undefined) return;
    clearTimeout(failure.timer);
    failure.timer = undefined;
    report(failure.event);
  }

  function handleStatus(event: RuntimeStatus): void {
    const key = `${event.resource}/${event.resource_id ?? ''}`;
    const known = failures.get(key);
    if (known && event.phase === 'ready') {
      failures.delete(key);
      clearTimeout(known.timer);
      known.close();
    } else if (!known && isIntegrityFailure(event)) {
      const failure: Failure = { event, close: showDialog(event).close };
      failure.timer = setTimeout(() => reportOnce(failure), INSTALLATION_INTEGRITY_REPORT_DELAY_MS);
      failures.set(key, failure);
    }
  }

  return {
    handleStatus,
    flushPending(): void {
      for (const failure of failures.values()) reportOnce(failure);
    },
    dispose(): void {
      for (const { timer } of failures.values()) clearTimeout(timer);
      failures.clear();
    },
  };
}
