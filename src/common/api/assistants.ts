/*
 * Describes the backend's calls for assistants, and the event that tells of a change to them. The
 * addresses for a single assistant all grow out of `byId`, so the id is put into a path in one
 * place.
 */
import { httpDelete, httpGet, httpPatch, httpPost, httpPut, withoutId } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import type {
  Assistant,
  AssistantDetail,
  AssistantDraft,
  AssistantImportResult,
  ImportedAssistant,
} from '../records/assistant.ts';
import { backendEvent } from './emitters.ts';
import type { ById } from './params.ts';

type InLocale = ById<{ locale?: string }>;

const byId = ({ id }: ById) => path`/api/assistants/${id}`;
/**
 * `||` makes an empty locale count as none, like a missing one. `get` and `getVerbatim` both ask
 * at this address and differ only in the option that they pass.
 */
const detailPath = (params: InLocale) => byId(params) + uriQuery({ locale: params.locale || undefined });

export const assistants = {
  list: httpGet<Assistant[]>('/api/assistants'),
  /** By whomever: another window, or the butler. */
  changed: backendEvent('assistants.changed'),
  get: httpGet<AssistantDetail, InLocale>(detailPath),
  getVerbatim: httpGet<AssistantDetail, InLocale>(detailPath, { isVerbatim: true }),
  create: httpPost<Assistant, AssistantDraft>('/api/assistants'),
  update: httpPut<Assistant, ById<Partial<AssistantDraft>>>(byId),
  delete: httpDelete<void, ById>(byId),
  setState: httpPatch<void, ById<Partial<Pick<Assistant, 'enabled' | 'sort_order'>>>>(
    (params) => `${byId(params)}/state`,
    withoutId,
  ),
  import: httpPost<AssistantImportResult, { assistants: ImportedAssistant[] }>('/api/assistants/import'),
};
