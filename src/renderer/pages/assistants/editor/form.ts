/*
 * Converts between assistant records and the flat form that the editor works on. buildForm fills
 * the form from a list entry and, once there is one, the detail; finishPrompt, changeAgent and
 * chooseSkills return only the fields to be changed, for the caller to merge. On the way back both
 * requests are built from toDraft, the update by comparing two drafts. Nothing here changes a form
 * in place.
 */
import type {
  Assistant,
  AssistantDefault,
  AssistantDetail,
  AssistantDraft,
} from '../../../../common/records/assistant.ts';
import { localizedDescription, localizedName } from '../list/texts.ts';

export type EditorTarget = { kind: 'create' } | { kind: 'edit' | 'duplicate'; assistant: Assistant };

export type AssistantDefaultChoice<Value> = Required<AssistantDefault<Value>>;

/**
 * The kind is part of the key, so editing and duplicating the same assistant stay apart: 'edit a1'
 * and 'duplicate a1'.
 */
export function keyOfTarget(target: EditorTarget): string {
  return target.kind === 'create' ? target.kind : `${target.kind} ${target.assistant.id}`;
}

/** A skill folder on this machine that is imported when the assistant is saved. */
export interface PendingSkill {
  name: string;
  path: string;
}

export interface AssistantForm {
  editName: string;
  editDescription: string;
  /** An emoji, an address, or the path of a picked picture. */
  editAvatar: string;
  /**
   * Only for display: it is not part of what is sent.
   */
  editAvatarPreview?: string;
  editAgent: string;
  /** The rules. */
  editContext: string;
  recommendedPrompts: string[];
  /** What is typed for one of them, or for one more. */
  begunPrompt?: { index: number; text: string };
  defaultModel: AssistantDefaultChoice<string>;
  defaultPermission: AssistantDefaultChoice<string>;
  defaultThoughtLevel: AssistantDefaultChoice<string>;
  defaultSkillsMode: 'auto' | 'fixed';
  defaultMcpMode: 'auto' | 'fixed';
  selectedMcpIds: string[];
  selectedSkills: string[];
  customSkills: string[];
  /**
   * The skills that load by themselves but were switched off; selectedSkills holds the chosen ones
   * that do not load by themselves, as chooseSkills divides them.
   */
  disabledBuiltinSkills: string[];
  pendingSkills: PendingSkill[];
}

export const AUTO_CHOICE: AssistantDefaultChoice<string> = { mode: 'auto', value: '' };

/**
 * Handed out as it is for a new assistant, and its arrays are shared by forms built from it.
 * Changes must therefore replace an array, as toSpliced does, and never alter it in place.
 */
const NEW_FORM: AssistantForm = {
  editName: '',
  editDescription: '',
  editAvatar: '🤖',
  editAgent: '',
  editContext: '',
  recommendedPrompts: [],
  defaultModel: AUTO_CHOICE,
  defaultPermission: AUTO_CHOICE,
  defaultThoughtLevel: AUTO_CHOICE,
  defaultSkillsMode: 'fixed',
  defaultMcpMode: 'auto',
  selectedMcpIds: [],
  selectedSkills: [],
  customSkills: [],
  disabledBuiltinSkills: [],
  pendingSkills: [],
};

/** Without the detail, it is what the list entry alone can tell. */
export function buildForm(target: EditorTarget, locale: string, detail?: AssistantDetail): AssistantForm {
  if (target.kind === 'create') return NEW_FORM;
  const { assistant, kind } = target;
  const listed = {
    editName: localizedName(assistant, locale),
    editDescription: localizedDescription(assistant, locale),
    editAvatar: assistant.avatar ?? '',
    editAgent: assistant.agent_id ?? '',
  };
  // Later parts win: the detail over the list entry, and that over the defaults of a new form.
  // Without a detail the last spread adds nothing.
  const form = { ...NEW_FORM, ...listed, ...(detail && readDetail(detail, locale)) };
  if (kind === 'edit') return form;
  // A copy takes its name, description, avatar and agent from the list entry even when the detail
  // is there, and the rest from the detail. 'Writer' becomes 'Writer (Copy)', and a missing avatar
  // is replaced by that of a new form.
  return {
    ...form,
    ...listed,
    editName: `${listed.editName} (Copy)`,
    editAvatar: listed.editAvatar || NEW_FORM.editAvatar,
  };
}

/** The fields that follow the interface language. */
export function readLocalizedTexts({ profile, prompts, rules }: AssistantDetail, locale: string) {
  // Tries the interface language, then en-US; the callers below then fall back to the text without
  // a language. An empty translation counts as present, since ?? passes over only null and
  // undefined.
  const pick = <Text>(texts?: Partial<Record<string, Text>>) => texts?.[locale] ?? texts?.['en-US'];
  // A prompt of several lines becomes one prompt per line, without the blank ones: 'a\n\nb' gives
  // 'a' and 'b'. The rules have a single text for all languages.
  return {
    editName: pick(profile.name_i18n) ?? profile.name,
    editDescription: pick(profile.description_i18n) ?? profile.description ?? '',
    editContext: rules.content,
    recommendedPrompts: (pick(prompts.recommended_i18n) ?? prompts.recommended)
      .flatMap((prompt) => prompt.split('\n'))
      .flatMap((line) => line.trim() || []),
  };
}

/** With what is typed for a prompt in its place, unless it is blank. */
export function finishPrompt({ recommendedPrompts, begunPrompt }: AssistantForm): Partial<AssistantForm> {
  const text = begunPrompt?.text.trim();
  // Blank text only ends the typing; a prompt that was being edited keeps its former wording.
  if (!begunPrompt || !text) return { begunPrompt: undefined };
  // Index 0 in ['a', 'b'] replaces 'a'. Index 2 lies at the end, where there is nothing to remove,
  // so the text is appended.
  return { begunPrompt: undefined, recommendedPrompts: recommendedPrompts.toSpliced(begunPrompt.index, 1, text) };
}

/** What one agent offers means nothing to another. */
export function changeAgent(form: AssistantForm, editAgent: string): Partial<AssistantForm> {
  // Choosing the same agent again gives an empty patch, so the defaults already set for it
  // survive.
  if (editAgent === form.editAgent) return {};
  return { editAgent, defaultModel: AUTO_CHOICE, defaultPermission: AUTO_CHOICE, defaultThoughtLevel: AUTO_CHOICE };
}

/** Skills that load by themselves count as chosen until they are switched off. */
export function listChosenSkills(form: AssistantForm, autoSkills: readonly string[]): string[] {
  return [
    ...new Set([...form.selectedSkills, ...autoSkills.filter((name) => !form.disabledBuiltinSkills.includes(name))]),
  ];
}

/**
 * The reverse of listChosenSkills. With the automatic skills x and y and the choice x and z, z is
 * stored as selected and y as disabled; listChosenSkills then gives z and x again. Automatic
 * skills are stored only by their absence, so the same autoSkills must be passed to both.
 */
export function chooseSkills({ mode, value }: AssistantDefaultChoice<string[]>, autoSkills: readonly string[]) {
  return {
    defaultSkillsMode: mode,
    selectedSkills: value.filter((name) => !autoSkills.includes(name)),
    disabledBuiltinSkills: autoSkills.filter((name) => !value.includes(name)),
  };
}

/** The key of the text that says what is missing. */
export function findFormFault(form: AssistantForm): string | undefined {
  // Auto needs no value, so only a fixed choice can be blank. The checks run in order and only the
  // first fault is reported.
  const isBlank = ({ mode, value }: AssistantDefaultChoice<string>) => mode === 'fixed' && !value.trim();
  if (!form.editName.trim()) return 'settings.assistantNameRequired';
  if (isBlank(form.defaultModel)) return 'settings.assistantDefaultModelRequired';
  if (isBlank(form.defaultPermission)) return 'settings.assistantDefaultPermissionRequired';
  if (isBlank(form.defaultThoughtLevel)) return 'settings.assistantDefaultThoughtLevelRequired';
  return undefined;
}

export function toCreateAssistantRequest(form: AssistantForm): AssistantDraft {
  // Empty values are taken out here because a new assistant has nothing to be cleared. The update
  // keeps them: there, an empty description is how a former one is removed.
  const { description, avatar, disabled_builtin_skills, ...draft } = toDraft(form);
  return {
    ...draft,
    description: description || undefined,
    avatar: avatar || undefined,
    disabled_builtin_skills: disabled_builtin_skills.length > 0 ? disabled_builtin_skills : undefined,
  };
}

/** Only what the person changed: a text that is sent stops following the language and the official updates. */
export function toUpdateAssistantRequest(form: AssistantForm, saved: AssistantForm): Partial<AssistantDraft> {
  // Both forms pass through toDraft, so fields are compared as they would be sent.
  const before = new Map(Object.entries(toDraft(saved)));
  // Compared as JSON, because arrays and objects are built anew each time and would never be
  // identical. Order counts, so prompts that merely swapped places are sent. The defaults are one
  // field: changing just the model sends all five of them.
  const changed = Object.entries(toDraft(form)).filter(
    ([field, value]) => JSON.stringify(value) !== JSON.stringify(before.get(field)),
  );
  return Object.fromEntries(changed);
}

/**
 * begunPrompt is not read, so typed text is included only if finishPrompt has been merged into the
 * form first. Skills awaiting import are listed by name among the custom ones, and a name in both
 * lists appears once.
 */
function toDraft(form: AssistantForm) {
  // An auto choice is sent without a value, even if the form still holds one.
  const toDefault = ({ mode, value }: AssistantDefaultChoice<string>) =>
    mode === 'fixed' ? { mode, value: value.trim() } : { mode };
  return {
    name: form.editName,
    description: form.editDescription,
    avatar: form.editAvatar,
    agent_id: form.editAgent || undefined,
    enabled_skills: form.selectedSkills,
    custom_skill_names: [...new Set([...form.customSkills, ...form.pendingSkills.map(({ name }) => name)])],
    disabled_builtin_skills: form.disabledBuiltinSkills,
    recommended_prompts: form.recommendedPrompts,
    defaults: {
      model: toDefault(form.defaultModel),
      permission: toDefault(form.defaultPermission),
      thought_level: toDefault(form.defaultThoughtLevel),
      skills: { mode: form.defaultSkillsMode, value: form.selectedSkills },
      mcps: { mode: form.defaultMcpMode, value: form.selectedMcpIds },
    },
  } satisfies AssistantDraft;
}

function readDetail(detail: AssistantDetail, locale: string): Partial<AssistantForm> {
  const { profile, engine, defaults, capabilities } = detail;
  // A missing choice counts as auto. A fixed one without a value becomes '', which findFormFault
  // reports until something is chosen.
  const toChoice = (choice?: AssistantDefault<string>) =>
    choice?.mode === 'fixed' ? { mode: choice.mode, value: choice.value ?? '' } : AUTO_CHOICE;
  // The agent is set only if the detail names one; otherwise the key is left out, and the agent
  // from the list entry survives the merge in buildForm.
  return {
    ...readLocalizedTexts(detail, locale),
    editAvatar: profile.avatar ?? '',
    ...(engine.agent_id && { editAgent: engine.agent_id }),
    defaultModel: toChoice(defaults.model),
    defaultPermission: toChoice(defaults.permission),
    defaultThoughtLevel: toChoice(defaults.thought_level),
    defaultSkillsMode: defaults.skills.mode,
    defaultMcpMode: defaults.mcps.mode,
    selectedMcpIds: defaults.mcps.value,
    selectedSkills: capabilities.default_skill_ids,
    customSkills: capabilities.custom_skill_names,
    disabledBuiltinSkills: capabilities.default_disabled_builtin_skill_ids,
  };
}
