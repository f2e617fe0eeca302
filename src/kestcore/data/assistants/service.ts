/*
 * Joins the catalogue, the store and the agents into the operations on assistants. Finding one
 * builds the catalogue anew, so a saved change shows at the next lookup. An edit takes the
 * opposite path: `applyDraft` reduces the draft to what differs from the base, and the result is
 * saved as a row. For conversations, `setUp` resolves the starting choices, and `remember` stores
 * those that were used, for the next `setUp` to draw on.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { DEFAULT_LANGUAGE } from '../../../common/language.ts';
import type {
  Assistant,
  AssistantDetail,
  AssistantDraft,
  AssistantImportResult,
} from '../../../common/records/assistant.ts';
import type { ConversationAssistant, ConversationOverrides } from '../../../common/records/conversation.ts';
import { isRecord } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { parseInput } from '../../base/validation.ts';
import type { AgentService } from '../agents/service.ts';
import { adoptAvatar, isLocalAvatar } from './avatar.ts';
import { type CatalogueEntry, listCatalogue, shippedRulesOf } from './catalogue.ts';
import { forgetAgentChoices, rememberChoices, resolveDefaults } from './defaults.ts';
import { applyDraft, BLANK_DEFINITION, type Changes } from './definition.ts';
import { toDetail, toListItem } from './records.ts';
import { importedSchema } from './schemas.ts';
import { createAssistantStore } from './store.ts';

export { BUTLER_ID } from './catalogue.ts';

/** What an assistant gives to a new conversation. */
export interface AssistantSetup {
  profile: ConversationAssistant;
  /**
   * The agent after the user's changes. `remember` stores nothing unless it is given the agent
   * that the assistant has at that time.
   */
  agentId: string;
  rules: string;
  /**
   * Already resolved from the wishes, the fixed values and what was used last.
   */
  choices: ConversationOverrides;
}

export type AssistantService = ReturnType<typeof createAssistantService>;

export function createAssistantService(
  database: Database,
  agents: Pick<AgentService, 'list' | 'find'>,
  announceChange: () => void,
) {
  const store = createAssistantStore(database);
  const catalogue = () => listCatalogue(agents.list(), store.list());
  const find = (id: string) => catalogue().find((entry) => entry.id === id);
  const agentOf = (entry: CatalogueEntry) => agents.find(entry.definition.agent_id);
  // `??` lets an empty text that the user has saved hide the shipped one; only if none is stored
  // does the shipped text count.
  const readRules = (id: string, locale?: string) => store.readRules(id, locale) ?? shippedRulesOf(id) ?? '';

  function requireEntry(id: string): CatalogueEntry {
    const entry = find(id);
    if (!entry) throw new ApiError('NOT_FOUND', 'There is no such assistant');
    return entry;
  }

  // Looks the entry up again, so after a save the answer shows what was stored.
  function listItemOf(id: string): Assistant {
    const entry = requireEntry(id);
    return toListItem(entry, agentOf(entry));
  }

  // An undefined id passes, since such a draft leaves the agent as it is.
  function checkAgent(agentId: string | undefined): void {
    if (agentId !== undefined && !agents.find(agentId)) throw new ApiError('BAD_REQUEST', 'There is no such agent');
  }

  // Adopting a local picture writes to the store, so call this inside the transaction that saves
  // the row using it.
  function withStoredAvatar<Draft extends { avatar?: string }>(draft: Draft): Draft {
    return draft.avatar ? { ...draft, avatar: adoptAvatar(store, draft.avatar) } : draft;
  }

  function addOwn(id: string, draft: AssistantDraft, further: Changes = {}): void {
    database.transaction(() => {
      // The new assistant goes last. Rows without a definition count as -1, so the first own
      // assistant gets 0, and after 0 and 4 comes 5.
      const sort_order = Math.max(-1, ...store.list().map((row) => row.definition?.sort_order ?? -1)) + 1;
      const fields = applyDraft(BLANK_DEFINITION, {}, withStoredAvatar(draft));
      // The order of the spreads matters: `further` follows `fields`, so imported translations
      // replace the empty ones that `applyDraft` sets beside a new text.
      store.save({
        id,
        definition: { ...BLANK_DEFINITION, ...fields, ...further, sort_order },
        changes: {},
        preferences: {},
      });
    });
  }

  function importOne(candidate: unknown): 'imported' | 'skipped' {
    const parsed = parseInput(importedSchema, candidate);
    // Models and translations are not part of a draft, so they are split off here and handed to
    // `addOwn` separately.
    const { id, prompts, models = [], name_i18n, description_i18n, prompts_i18n, ...draft } = parsed;
    // Without an id, only its name can tell that it has come before.
    if (id ? find(id) : store.list().some(({ definition }) => definition?.name === draft.name)) return 'skipped';
    // A picture that has been deleted since must not keep the assistant out.
    if (draft.avatar && isLocalAvatar(draft.avatar) && !existsSync(draft.avatar)) draft.avatar = undefined;
    // The agent is not checked as it is in `create`: an imported assistant whose agent is absent
    // is listed as missing.
    addOwn(
      id || randomUUID(),
      { ...draft, recommended_prompts: prompts },
      { models, name_i18n, description_i18n, prompts_i18n },
    );
    return 'imported';
  }

  return {
    list: (): Assistant[] => catalogue().map((entry) => toListItem(entry, agentOf(entry))),

    get(id: string, locale?: string): AssistantDetail {
      const entry = requireEntry(id);
      return toDetail(entry, agentOf(entry), readRules(id, locale));
    },

    create(draft: AssistantDraft): Assistant {
      checkAgent(draft.agent_id);
      const id = randomUUID();
      addOwn(id, draft);
      announceChange();
      return listItemOf(id);
    },

    update(id: string, draft: Partial<AssistantDraft>): Assistant {
      const { source, base, definition, stored } = requireEntry(id);
      // A generated assistant is its agent's face: name, picture and agent are the agent's.
      const { name: _name, avatar: _avatar, agent_id: _agentId, ...withoutIdentity } = draft;
      // For a generated assistant these three fields are dropped without an error, and the rest of
      // the draft is saved.
      const allowed: Partial<AssistantDraft> = source === 'generated' ? withoutIdentity : draft;
      // Sending back the present agent is no change. So an assistant whose agent has been removed
      // can still be edited, and its preferences are kept.
      const hasNewAgent = allowed.agent_id !== undefined && allowed.agent_id !== definition.agent_id;
      if (hasNewAgent) checkAgent(allowed.agent_id);
      database.transaction(() => {
        store.save({
          ...stored,
          changes: applyDraft(base, stored.changes, withStoredAvatar(allowed)),
          preferences: hasNewAgent ? forgetAgentChoices(stored.preferences) : stored.preferences,
        });
        // Must follow the save: until then the row still refers to its former picture.
        store.removeUnusedAvatars();
      });
      announceChange();
      return listItemOf(id);
    },

    setEnabled(id: string, enabled: boolean): Assistant {
      const { stored } = requireEntry(id);
      // No draft holds `enabled`, so it is put straight into the changes, beside those already
      // made.
      store.save({ ...stored, changes: { ...stored.changes, enabled } });
      announceChange();
      return listItemOf(id);
    },

    remove(id: string): void {
      // The others are derived from agents or shipped texts, so they would be listed again even
      // without a row.
      if (requireEntry(id).source !== 'user') throw new ApiError('FORBIDDEN', 'Only own assistants can be deleted');
      store.remove(id);
      store.removeUnusedAvatars();
      announceChange();
    },

    /** Repeatable: an id that is already there is skipped. One bad entry does not stop the others. */
    importAll(candidates: readonly unknown[]): AssistantImportResult {
      const result: AssistantImportResult = { imported: 0, skipped: 0, failed: 0, errors: [] };
      for (const candidate of candidates) {
        try {
          // `importOne` returns the name of the counter to raise.
          result[importOne(candidate)] += 1;
        } catch (error) {
          // An `ApiError` concerns this entry alone; anything else ends the import. Entries added
          // before stay, since each has its own transaction.
          if (!(error instanceof ApiError)) throw error;
          result.failed += 1;
          result.errors.push({
            id: isRecord(candidate) && typeof candidate.id === 'string' ? candidate.id : '',
            error: error.message,
          });
        }
      }
      // One announcement covers the whole import, and there is none if nothing was added.
      if (result.imported > 0) announceChange();
      return result;
    },

    readRules,
    // Does not fall back to the shipped text, so an empty answer can mean that nothing is stored.
    readRulesOfLocale: (id: string, locale?: string) => store.readRulesOfLocale(id, locale) ?? '',
    removeRules: store.removeRules,

    /** Without a locale the text holds for all of them. */
    writeRules(id: string, content: string, locale?: string): void {
      // Refuses an unknown id, so that no rules are stored for an assistant that does not exist.
      requireEntry(id);
      // Saving the shipped text unchanged must not cut the assistant off from later releases.
      if (content === shippedRulesOf(id)) store.removeRules(id);
      else store.writeRules(id, content, locale);
    },

    readAvatar(name: string): Uint8Array {
      const bytes = store.readAvatar(name);
      if (!bytes) throw new ApiError('NOT_FOUND', 'There is no such avatar');
      return bytes;
    },

    /** Without a locale, as for a team or a scheduled task, the rules that the user wrote last hold. */
    setUp(id: string, locale?: string, wishes: ConversationOverrides = {}): AssistantSetup {
      const { definition, stored } = requireEntry(id);
      // The name is sought in the given locale, then in the default language, then in the plain
      // field. An edited name such as `Max` has empty translations, so it is used in every locale.
      const { name, name_i18n, avatar } = definition;
      return {
        profile: { id, name: name_i18n?.[locale ?? DEFAULT_LANGUAGE] ?? name_i18n?.[DEFAULT_LANGUAGE] ?? name, avatar },
        agentId: definition.agent_id,
        rules: readRules(id, locale),
        choices: resolveDefaults(definition, stored.preferences, wishes),
      };
    },

    /** A conversation may outlive its assistant, or the assistant's choice of agent; then nothing is remembered. */
    remember(id: string, agentId: string, used: ConversationOverrides): void {
      // `find` and not `requireEntry`, because a deleted assistant is no error here. Its agent
      // reads as undefined, which differs from `agentId`.
      const entry = find(id);
      if (entry?.definition.agent_id !== agentId) return;
      // Only the preferences are replaced; the definition and the changes go back as they were.
      store.save({ ...entry.stored, preferences: rememberChoices(entry.stored.preferences, used) });
    },
  };
}
