/*
 * Checks an error value of unknown shape field by field and keeps what fits, so one malformed
 * field does not cost the others. The nested resolution and raw error have checks of their own;
 * where nothing usable is left they give undefined, and the enclosing record then drops the field.
 */
import {
  ERROR_OWNERSHIPS,
  type RawErrorInfo,
  TIP_RESOLUTION_KINDS,
  TIP_RESOLUTION_TARGETS,
  type TipErrorInfo,
  type TipErrorResolution,
} from '../../../common/records/tip.ts';
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { asBoolean, asText, firstText, oneOf } from '../../base/values/fields.ts';

/** Keeps the well-formed fields of an error. A bare message is no error information. */
export function normalizeTipError(value: unknown): TipErrorInfo | undefined {
  if (!isRecord(value) || typeof value.message !== 'string') return undefined;
  const details = unlessEmpty({
    code: firstText(value.code),
    ownership: oneOf(ERROR_OWNERSHIPS, value.ownership),
    detail: firstText(value.detail),
    workspacePath: firstText(value.workspacePath),
    retryable: asBoolean(value.retryable),
    feedback_recommended: asBoolean(value.feedback_recommended),
    resolution: normalizeTipResolution(value.resolution),
    rawError: normalizeRawError(value.rawError),
  });
  return details && { message: value.message, ...details };
}

function normalizeTipResolution(value: unknown): TipErrorResolution | undefined {
  if (!isRecord(value)) return undefined;
  const kind = oneOf(TIP_RESOLUTION_KINDS, value.kind);
  // An unknown kind voids the whole resolution, an unknown target only itself: `{ kind: 'retry',
  // target: 'x' }` becomes `{ kind: 'retry' }`.
  return kind && withoutAbsent({ kind, target: oneOf(TIP_RESOLUTION_TARGETS, value.target) });
}

function normalizeRawError(value: unknown): RawErrorInfo | undefined {
  if (!isRecord(value)) return undefined;
  // No field is required here, a single valid one is enough.
  return unlessEmpty({
    name: asText(value.name),
    message: asText(value.message),
    code: asText(value.code),
    status: typeof value.status === 'number' && Number.isFinite(value.status) ? value.status : undefined,
    stack: asText(value.stack),
  });
}

function unlessEmpty<Fields extends object>(fields: Fields): Fields | undefined {
  // Absent fields have to go before the count, since a key that holds undefined would count too.
  const present = withoutAbsent(fields);
  return Object.keys(present).length > 0 ? present : undefined;
}
