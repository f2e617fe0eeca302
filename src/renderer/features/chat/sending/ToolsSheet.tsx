/*
 * Gathers the composer's tools into one action sheet: models, permission mode, uploads, skills and
 * MCP servers, in the order of the `entries` array. Choices act through the hooks they come from,
 * while a skill is written straight into the chat's draft. Groups with nothing to show add no
 * entry.
 */
import type { TFunction } from 'i18next';
import { Plug, ShieldCheck, Sparkles } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import type { McpServerStatus } from '../../../../common/records/mcp.ts';
import { MobileActionSheet } from '../../../base/menus/MobileActionSheet.tsx';
import {
  buildChoiceEntry,
  type MobileActionSheetEntry,
  type MobileActionSheetOption,
} from '../../../base/menus/sheet-entries.ts';
import { describeSessionStatus } from '../../../state/mcp/session-status.ts';
import { describeModeInSheet } from '../../agent-options/permission-modes.ts';
import { type AgentModeSource, useAgentMode } from '../../agent-options/use-agent-mode.ts';
import { updateSendBoxDraft } from '../../composer/drafts.ts';
import type { SendBoxAttachMenu } from '../../composer/SendBoxAttachMenu.tsx';
import { useLocalFileUploadEntries } from '../../composer/use-local-file-upload-entries.ts';

interface ToolsSheetProps {
  open: boolean;
  onClose(): void;
  modelEntries: MobileActionSheetEntry[];
  modeSource: AgentModeSource;
  /**
   * Required, although the attach menu may leave some of these out, because the sheet reads the
   * conversation id and the MCP statuses directly.
   */
  fileSources: Required<ComponentProps<typeof SendBoxAttachMenu>>;
  loadedSkills: readonly string[];
}

/** The composer's tools on a phone. */
export function ToolsSheet({ open, onClose, modelEntries, modeSource, fileSources, loadedSkills }: ToolsSheetProps) {
  const { t } = useTranslation();
  const mode = useAgentMode(modeSource, describeModeInSheet);
  const upload = useLocalFileUploadEntries(fileSources);

  // A picked skill goes in front of the draft: "fix it" with the skill `notes` becomes "/notes fix
  // it". The MCP rows are there to be read, so tapping one merely closes the sheet.
  const entries: MobileActionSheetEntry[] = [
    ...modelEntries,
    ...buildChoiceEntry({
      key: 'permission',
      label: t('agentMode.permission'),
      icon: <ShieldCheck />,
      choices: mode.modes,
      current: mode.selectedMode,
      disabled: !mode.canSwitch || mode.isBusy,
      onSelect: mode.selectMode,
    }),
    ...upload.entries.map(({ icon: Icon, ...entry }, index) => ({
      ...entry,
      icon: <Icon />,
      dividerBefore: index === 0,
    })),
    ...buildListEntry(
      { key: 'skills', label: t('common.selectedSkills'), icon: <Sparkles /> },
      loadedSkills.map((name) => ({ key: name, label: `/${name}` })),
      // Before the text, where a command belongs, and not in its place.
      (name) => updateSendBoxDraft(fileSources.conversationId, ({ content }) => ({ content: `/${name} ${content}` })),
    ),
    ...buildListEntry(
      { key: 'mcp', label: t('conversation.mcp.selected'), icon: <Plug /> },
      fileSources.loadedMcpStatuses.map((server) => toServerOption(server, t)),
      onClose,
    ),
  ];

  // The hidden file input stands beside the sheet, and ChatSendBox keeps this component mounted
  // after closing, so the input is still there once the sheet has closed.
  return (
    <>
      <MobileActionSheet open={open} onClose={onClose} title={t('common.more')} entries={entries} />
      {upload.hiddenFileInput}
    </>
  );
}

function buildListEntry(
  entry: MobileActionSheetEntry,
  options: MobileActionSheetOption[],
  onSelect: (key: string) => void,
): MobileActionSheetEntry[] {
  // Returns an array in both cases so that the caller can spread it; an empty one leaves the entry
  // out instead of opening an empty submenu.
  if (options.length === 0) return [];
  return [{ ...entry, variant: 'muted', submenu: { title: entry.label, options, onSelect, selectable: false } }];
}

function toServerOption(server: McpServerStatus, t: TFunction): MobileActionSheetOption {
  const trouble = [describeSessionStatus(server, t), server.reason];
  // Status and reason are joined when both exist, as in "status · reason"; one alone stands
  // without the dot, and with neither the description is undefined, not an empty string.
  return { key: server.id, label: server.name, description: trouble.filter(Boolean).join(' · ') || undefined };
}
