import { type LucideIcon, Plug, ShieldCheck, Sparkles } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { MobileActionSheet } from '../../../base/menus/MobileActionSheet.tsx';
import {
  buildChoiceEntry,
  buildMultiChoiceEntry,
  type MobileActionSheetEntry,
} from '../../../base/menus/sheet-entries.ts';
import { toggled } from '../../../base/values/toggled.ts';
import type { GuidModels } from '../../../features/agent-options/GuidModelSelector.tsx';
import { buildModelEntries } from '../../../features/agent-options/model-entries.tsx';
import { findProviderModel, listProviderModels, toModelEntryId } from '../../../features/agent-options/model-menu.ts';
import { describeModeInSheet } from '../../../features/agent-options/permission-modes.ts';
import { getSkillDisplayDescription, getSkillDisplayName } from '../../../state/skills/available-skills.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import { describeTools } from './mcp-wording.ts';

interface GuidActionSheetProps {
  open: boolean;
  onClose(): void;
  choices: GuidChoices;
  fileEntries: { key: string; icon: LucideIcon; label: string; onClick(): void }[];
}

export function GuidActionSheet({ choices, fileEntries, ...sheet }: GuidActionSheetProps) {
  const { t } = useTranslation();
  const { thoughtLevel, setThoughtLevel: selectThoughtLevel } = choices;
  const entries: MobileActionSheetEntry[] = [
    ...buildModelEntries({ ...toModelTools(choices.models), thoughtLevel, selectThoughtLevel }, t),
    ...buildChoiceEntry({
      key: 'permission',
      label: t('agentMode.permission'),
      icon: <ShieldCheck />,
      choices: choices.modes.map((mode) => describeModeInSheet(mode, choices.backend, t)),
      current: choices.mode,
      onSelect: choices.setMode,
    }),
    ...fileEntries.map(({ icon: Icon, ...entry }, index) => ({ ...entry, icon: <Icon />, dividerBefore: index === 0 })),
    ...buildMultiChoiceEntry({
      key: 'skills',
      label: t('settings.capabilitiesTab.skills'),
      icon: <Sparkles />,
      choices: choices.skills.map((skill) => ({
        value: skill.name,
        label: getSkillDisplayName(skill.name, t),
        description: getSkillDisplayDescription(skill, t),
      })),
      selected: choices.skillNames,
      onSelect: (name) => choices.setSkillNames(toggled(choices.skillNames, name)),
    }),
    ...buildMultiChoiceEntry({
      key: 'mcp',
      label: t('mcp.label'),
      icon: <Plug />,
      choices: choices.mcpServers.map((one) => ({
        value: one.id,
        label: one.name,
        description: describeTools(one, t),
      })),
      selected: choices.mcpIds,
      onSelect: choices.toggleMcpServer,
    }),
  ];
  return <MobileActionSheet {...sheet} title={t('common.more')} entries={entries} />;
}

function toModelTools(source: GuidModels) {
  if (source.kind === 'agent') {
    const { info, selectedId = info?.current_model_id, onSelect } = source;
    return { models: info?.available_models ?? [], currentModelId: selectedId, selectModel: onSelect };
  }
  return {
    models: listProviderModels(source.providers),
    currentModelId: source.current && toModelEntryId(source.current),
    selectModel(entryId: string) {
      const found = findProviderModel(source.providers, entryId);
      if (found) source.onSelect(found.provider, found.model);
    },
  };
}
