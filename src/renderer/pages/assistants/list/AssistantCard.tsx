/*
 * Draws one assistant as a card in a grid, with its switch, name, description, chat button and a
 * menu of further actions. The card keeps no state: it hands its whole set of props on to the
 * shared parts and reports menu choices through the callbacks it was given. What the menu offers,
 * and whether a warning can appear, depends on the assistant's source.
 */
import { Copy, Ellipsis, Settings, Trash2, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Tooltip } from '../../../base/kit/index.ts';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import styles from './list.module.css';
import { type AssistantItemProps, AssistantRuntimeBadge, ChatButton, EnabledSwitch, OpeningName } from './parts.tsx';
import { localizedDescription } from './texts.ts';

/**
 * Keyed by `agent_status`. A status without an entry falls back to the general "unavailable" text,
 * so a new status still gets a warning.
 */
const AGENT_WARNINGS: Record<string, string> = {
  missing: 'settings.assistantAgentMissing',
  unchecked: 'settings.assistantAgentUnchecked',
};

/**
 * Settings is offered for every source, duplicating for 'builtin' and deleting for 'user'. An
 * assistant of another source, such as 'generated', therefore has a menu with the one entry.
 */
export function AssistantCard(item: AssistantItemProps) {
  const { assistant, localeKey, onOpenDetail, onDuplicate, onDelete } = item;
  // `enabled` is compared with `false` further down, so an assistant without the field counts as
  // enabled, as it does in the tab counts.
  const { source, agent_status, enabled } = assistant;
  const { t } = useTranslation();
  // Worked out for every card, even where it isn't shown: 'online' also gets the fallback text
  // here, but the icon is left out for that status and for built-in assistants.
  const warning = t(AGENT_WARNINGS[agent_status] ?? 'settings.assistantAgentUnavailable');
  return (
    <li className={styles.card} data-disabled={enabled === false}>
      <div className={styles.line}>
        <span className={styles.avatar}>
          <AssistantAvatar assistant={assistant} size={42} />
        </span>
        <span className={styles.end}>
          <EnabledSwitch {...item} />
        </span>
      </div>
      <div className={styles.line}>
        <OpeningName {...item} />
        {source !== 'builtin' && agent_status !== 'online' && (
          <Tooltip title={warning}>
            <TriangleAlert size={14} className={styles.alert} role="img" aria-label={warning} />
          </Tooltip>
        )}
      </div>
      <p className={styles.description}>
        <bdi>{localizedDescription(assistant, localeKey)}</bdi>
      </p>
      <div className={styles.line}>
        <AssistantRuntimeBadge assistant={assistant} />
        <span className={styles.end}>
          <ChatButton {...item} />
          <Popup
            label={t('common.more')}
            side="bottom"
            align="end"
            renderTrigger={(trigger) => (
              <IconButton
                {...trigger}
                size="small"
                className={styles.control}
                icon={Ellipsis}
                label={t('common.more')}
              />
            )}
          >
            {(closing) => (
              <>
                <MenuItem icon={Settings} onClick={closing(() => onOpenDetail(assistant))}>
                  {t('common.settings')}
                </MenuItem>
                {source === 'builtin' && (
                  <MenuItem icon={Copy} onClick={closing(() => onDuplicate(assistant))}>
                    {t('settings.duplicateAssistant')}
                  </MenuItem>
                )}
                {source === 'user' && (
                  <MenuItem icon={Trash2} className={styles.danger} onClick={closing(() => onDelete(assistant))}>
                    {t('common.delete')}
                  </MenuItem>
                )}
              </>
            )}
          </Popup>
        </span>
      </div>
    </li>
  );
}
