import { useEffect, useEffectEvent, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant, AssistantDetail } from '../../../../common/records/assistant.ts';
import type { McpServer } from '../../../../common/records/mcp.ts';
import type { SkillInfo } from '../../../../common/records/skill.ts';
import { hasErrorCode } from '../../../../common/values.ts';
import { createKeeper } from '../../../base/forms/unsaved.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { createStore, useStore } from '../../../base/react/store.ts';
import { mergeChanges } from '../../../base/values/merge.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { loadMcpServerCatalog } from '../../../state/mcp/catalog.ts';
import { getSkillImportErrorMessage } from '../../../state/skills/import-messages.ts';
import { refreshAssistant, reportFailure } from '../list/operations.ts';
import {
  type AssistantForm,
  buildForm,
  type EditorTarget,
  findFormFault,
  finishPrompt,
  keyOfTarget,
  readLocalizedTexts,
  toCreateAssistantRequest,
  toUpdateAssistantRequest,
} from './form.ts';

const LOAD_FAILURE_LINES = {
  create: 'Failed to load skills:',
  edit: 'Failed to load assistant detail:',
  duplicate: 'Failed to load assistant content for duplication:',
};

/** Each opening of the editor that was left by way of another page, with what had been changed. */
const unsaved = createKeeper<{ target: EditorTarget; changes: Partial<AssistantForm> }>();
export const findUnsavedTarget = () => unsaved.latest()?.target;
export const forgetUnsaved = (target: EditorTarget) => unsaved.forget(keyOfTarget(target));

interface EditorState {
  /** Only a form that is ready may be saved: any other would write its emptiness over the assistant. */
  status: 'loading' | 'failed' | 'ready' | 'saving';
  error?: unknown;
  /** Absent while the form will create one. */
  activeAssistant?: Assistant;
  form: AssistantForm;
  /** The form as the backend has it. */
  saved: AssistantForm;
  /** The person has changed it. */
  isChanged: boolean;
  availableSkills: SkillInfo[];
  availableMcpServers: McpServer[];
}

export type AssistantEditorModel = ReturnType<typeof useAssistantEditor>;

/** One opening of the editor. Each has a state of its own, so a late answer to an earlier one reaches nothing. */
export function useAssistantEditor(target: EditorTarget, localeKey: string) {
  const [{ store, ...operations }] = useState(() => createEditor(target, localeKey));
  const load = useEffectEvent(operations.load);
  const followLocale = useEffectEvent(operations.followLocale);
  useEffect(() => void load(), []);
  useEffect(() => void followLocale(localeKey), [localeKey]);
  return { ...useStore(store), ...operations };
}

function createEditor(opened: EditorTarget, firstLocale: string) {
  let target = opened;
  let locale = firstLocale;
  const getChanges = () => unsaved.get(keyOfTarget(target))?.changes;
  const form = buildForm(target, locale);
  const store = createStore<EditorState>({
    status: 'loading',
    activeAssistant: target.kind === 'edit' ? target.assistant : undefined,
    form: { ...form, ...getChanges() },
    saved: form,
    isChanged: getChanges() !== undefined,
    availableSkills: [],
    availableMcpServers: [],
  });
  const set = (changes: Partial<EditorState>) => store.set({ ...store.get(), ...changes });

  async function load(): Promise<void> {
    set({ status: 'loading' });
    try {
      const [detail, availableSkills, { allServers }] = await Promise.all([
        target.kind === 'create' ? undefined : loadDetail(target.assistant, locale),
        ipcBridge.fs.listAvailableSkills.invoke(),
        loadMcpServerCatalog(),
      ]);
      const loaded = buildForm(target, locale, detail);
      set({
        status: 'ready',
        availableSkills,
        availableMcpServers: allServers,
        ...(detail && { form: { ...loaded, ...getChanges() }, saved: loaded }),
      });
    } catch (error) {
      console.error(LOAD_FAILURE_LINES[target.kind], error);
      // A new assistant has nothing to lose, and can be made without the two lists.
      set({ status: target.kind === 'create' ? 'ready' : 'failed', error });
    }
  }

  async function followLocale(next: string): Promise<void> {
    if (next === locale) return;
    locale = next;
    const { activeAssistant } = store.get();
    if (activeAssistant?.source !== 'builtin') return;
    try {
      const texts = readLocalizedTexts(await loadDetail(activeAssistant, locale), next);
      const { form, saved } = store.get();
      if (next === locale) set({ form: { ...form, ...texts, ...getChanges() }, saved: { ...saved, ...texts } });
    } catch (error) {
      console.error('Failed to refresh builtin assistant locale data:', error);
    }
  }

  /** Resolves to true when all of the form is stored. */
  async function handleSave(): Promise<boolean> {
    const { status, form: typed, availableSkills } = store.get();
    if (status !== 'ready') return false;
    const form = { ...typed, ...finishPrompt(typed) };
    const fault = findFormFault(form);
    if (fault) {
      toast.error(i18n.t(fault));
      return false;
    }
    set({ status: 'saving' });
    try {
      if (!(await importPendingSkills(form, availableSkills))) return false;
      const assistant = await saveRecord(form);
      if (form.editContext !== store.get().saved.editContext) await saveRules(assistant, locale, form.editContext);
      forgetChanges();
      await refreshAssistant(assistant.id, locale);
      eventBus.emit('chat.history.refresh');
      toast.success(i18n.t(opened.kind === 'edit' ? 'common.saveSuccess' : 'common.createSuccess'));
      return true;
    } catch (error) {
      if (store.get().activeAssistant && hasErrorCode(error, 'NOT_FOUND')) becomeNew();
      else reportFailure('Failed to save assistant:', error);
      return false;
    } finally {
      set({ status: 'ready' });
    }
  }

  /** Once the record exists the form edits it, so that a second try does not create another. */
  async function saveRecord(form: AssistantForm): Promise<Assistant> {
    const { activeAssistant: existing, saved } = store.get();
    const activeAssistant = existing
      ? await updateRecord(existing, saved, form)
      : await ipcBridge.assistants.create.invoke(toCreateAssistantRequest(form));
    if (!existing) {
      forgetUnsaved(target);
      target = { kind: 'edit', assistant: activeAssistant };
      unsaved.set(keyOfTarget(target), { target, changes: form });
    }
    set({ activeAssistant, saved: { ...form, editContext: existing ? saved.editContext : '' } });
    return activeAssistant;
  }

  /** For an assistant that was deleted elsewhere. What stands in the form can then be saved as another. */
  function becomeNew(): void {
    forgetUnsaved(target);
    target = { kind: 'create' };
    unsaved.set(keyOfTarget(target), { target, changes: store.get().form });
    set({ activeAssistant: undefined, saved: buildForm(target, locale), isChanged: true });
    toast.warning(i18n.t('conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title'));
  }

  async function updateRecord(assistant: Assistant, saved: AssistantForm, form: AssistantForm): Promise<Assistant> {
    const stored = buildForm({ kind: 'edit', assistant }, locale, await loadDetail(assistant, locale));
    const request = toUpdateAssistantRequest(mergeChanges(saved, form, stored), stored);
    return ipcBridge.assistants.update.invoke({ id: assistant.id, ...request });
  }

  function change(changes: Partial<AssistantForm>): void {
    // The change would go with the editor, unsaved.
    if (store.get().status === 'saving') return;
    unsaved.set(keyOfTarget(target), { target, changes: { ...getChanges(), ...changes } });
    set({ form: { ...store.get().form, ...changes }, isChanged: true });
  }

  /** For what the application chooses in the person's place: nothing would be lost with it. */
  function preset(changes: Partial<AssistantForm>): void {
    const { form, saved } = store.get();
    set({ form: { ...form, ...changes }, saved: { ...saved, ...changes } });
  }

  function forgetChanges(): void {
    forgetUnsaved(target);
    set({ isChanged: false });
  }

  return { store, load, followLocale, handleSave, change, preset, forgetChanges };
}

/** Texts come as they are stored, but for an agent's own. The picture is the one that the lists show. */
async function loadDetail({ id, source, avatar }: Assistant, locale: string): Promise<AssistantDetail> {
  const { get, getVerbatim } = ipcBridge.assistants;
  const detail = await (source === 'generated' ? get : getVerbatim).invoke({ id, locale });
  return { ...detail, profile: { ...detail.profile, avatar } };
}

async function importPendingSkills(
  { pendingSkills }: AssistantForm,
  installed: readonly SkillInfo[],
): Promise<boolean> {
  for (const { name, path } of pendingSkills) {
    if (installed.some((skill) => skill.name === name)) continue;
    try {
      await ipcBridge.fs.importSkills.invoke({ skill_path: path });
    } catch (error) {
      console.error('Failed to import skill', name, error);
      toast.error(getSkillImportErrorMessage(error, i18n.t));
      return false;
    }
  }
  return true;
}

function saveRules({ id: assistant_id, source }: Assistant, locale: string, content: string): Promise<void> {
  // Deleting an official assistant's rules would bring the shipped ones back.
  if (source === 'builtin') return ipcBridge.fs.writeAssistantRule.invoke({ assistant_id, content });
  if (content.trim()) return ipcBridge.fs.writeAssistantRule.invoke({ assistant_id, locale, content });
  return ipcBridge.fs.deleteAssistantRule.invoke({ assistant_id });
}
