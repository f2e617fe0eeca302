/*
 * Turns the end of a stage, unstage or discard into something the panel can show, in two steps.
 * `awaitOutcome` waits for the answer and sorts it into a plain outcome, also when the request
 * fails; `describeOutcome` later makes tone, text and retry flag of it. The outcome holds no
 * translated text, so it can be kept in the store and worded on display.
 */
import { toExplorerKey } from '../../../../common/explorer-keys.ts';
import {
  SCM_ERROR_BLOCKED,
  SCM_ERROR_RETRYABLE,
  SCM_ERROR_UNSUPPORTED,
  type ScmAction,
  type ScmFailedFile,
  type ScmResource,
} from '../../../../common/records/source-control.ts';
import { RpcError } from '../../../../common/topic-protocol.ts';
import { RPC_ERROR_NOT_CONNECTED } from '../../../state/monitor/rpc-client.ts';
import { scmResourceKey } from './resources.ts';

export interface ScmActionRequest {
  action: ScmAction;
  repoId: string;
  resources: ScmResource[];
}

/**
 * 'rejected' is an error that did not come from the transport; 'unknown' is a failure of the
 * transport, which says nothing about what the backend did. `total` counts the requested
 * resources.
 */
export type ScmActionOutcome = { action: ScmAction; total: number } & (
  | { kind: 'ok' }
  | { kind: 'partial'; failed: ScmFailedFile[]; failedRowKeys: string[] }
  | { kind: 'unknown'; reason: 'not-sent' | 'no-answer' }
  | { kind: 'rejected'; code?: number; retryable: boolean }
);

export interface ScmActionReport {
  tone: 'success' | 'warning' | 'error';
  message: string;
  detail?: string;
  failedRowKeys: string[];
  retryable: boolean;
}

const SUCCESS_KEYS = { stage: 'okStage', unstage: 'okUnstage', discard: 'okDiscard' };
/**
 * `undefined` is allowed as a key so that an error without a code can be looked up too; it finds
 * nothing and gets the general text.
 */
const REFUSAL_KEYS = new Map<number | undefined, string>([
  [SCM_ERROR_BLOCKED, 'rejectedBlocked'],
  [SCM_ERROR_UNSUPPORTED, 'rejectedUnsupported'],
]);

export async function awaitOutcome(
  { action, resources }: ScmActionRequest,
  answer: Promise<{ failed?: ScmFailedFile[] }>,
): Promise<ScmActionOutcome> {
  const facts = { action, total: resources.length };
  try {
    // An answer without `failed` counts as full success.
    const failed = (await answer).failed ?? [];
    if (failed.length === 0) return { ...facts, kind: 'ok' };
    // The answer names files, but a file can have a staged and an unstaged row. Only the row acted
    // on is marked: the staged one for 'unstage', the unstaged one for 'stage' and 'discard'.
    const failedFiles = new Set(failed.map(({ file }) => toExplorerKey(file)));
    const rows = resources.filter(
      ({ file, staged }) => failedFiles.has(toExplorerKey(file)) && staged === (action === 'unstage'),
    );
    return { ...facts, kind: 'partial', failed, failedRowKeys: rows.map(scmResourceKey) };
  } catch (error) {
    // An error that is no `RpcError` has neither field and so ends as 'rejected' without a code.
    const { code, transport } = error instanceof RpcError ? error : {};
    if (!transport) return { ...facts, kind: 'rejected', code, retryable: code === SCM_ERROR_RETRYABLE };
    // Without a connection the request did not go out, so it may be tried again. In the other case
    // it may have been carried out, and no retry is offered.
    return { ...facts, kind: 'unknown', reason: code === RPC_ERROR_NOT_CONNECTED ? 'not-sent' : 'no-answer' };
  }
}

export function describeOutcome(
  outcome: ScmActionOutcome,
  text: (key: string, values?: Record<string, unknown>) => string,
): ScmActionReport {
  const { action, total } = outcome;
  const plain = { failedRowKeys: [], retryable: false };
  switch (outcome.kind) {
    case 'ok':
      return { ...plain, tone: 'success', message: text(SUCCESS_KEYS[action], { count: total }) };
    case 'partial': {
      const failed = outcome.failed.length;
      const files = outcome.failed.map(({ file }) => file.relative_path).join(', ');
      const shared = { ...plain, failedRowKeys: outcome.failedRowKeys, detail: text('partialDetail', { files }) };
      // With 2 of 2 failed this is an error; with 1 of 3 it is a warning that names 2 as
      // succeeded. `>=` also covers an answer that lists more files than were requested.
      return failed >= total
        ? { ...shared, tone: 'error', message: text('allFailed', { count: total }) }
        : { ...shared, tone: 'warning', message: text('partial', { succeeded: total - failed, total, failed }) };
    }
    case 'unknown':
      return outcome.reason === 'not-sent'
        ? { ...plain, tone: 'error', message: text('notSent'), retryable: true }
        : { ...plain, tone: 'warning', message: text('outcomeUnknown') };
    case 'rejected': {
      const message = text(REFUSAL_KEYS.get(outcome.code) ?? 'rejectedFailed');
      return { ...plain, tone: 'error', message, retryable: outcome.retryable };
    }
  }
}
