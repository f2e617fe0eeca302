/*
 * Renders a button that opens a popup menu with a chat entry, the caller's extra actions and,
 * where given, a manual entry. The props are first turned into one list of items, and the menu is
 * drawn from that list alone. Without an `onChat` of the caller, the chat entry hands `prompt` and
 * `files` to the butler.
 */
import { ChevronDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../base/kit/index.ts';
import { MenuItem } from '../../base/menus/menu.tsx';
import { Popup } from '../../base/menus/Popup.tsx';
import { useTalkToButler } from '../../state/assistants/talk-to-butler.ts';

interface TalkToButlerButtonProps {
  label: string;
  prompt?: string;
  files?: string[];
  /** Takes the place of the chat with the butler. */
  onChat?(): void;
  chatLabel?: string;
  onManual?(): void;
  manualLabel?: string;
  extraActions?: readonly { key: string; label: string; onClick(): void }[];
  type?: 'primary' | 'default';
  size?: 'small' | 'middle';
}

/** Offers to do a thing by asking the butler, or by hand. */
export function TalkToButlerButton(props: TalkToButlerButtonProps) {
  const { label, prompt = '', files, onManual, manualLabel, extraActions = [], type = 'primary', size } = props;
  const { t } = useTranslation();
  const talkToButler = useTalkToButler();
  const { onChat = () => talkToButler({ prompt, files }), chatLabel = t('settings.talkToButler.createViaChat') } =
    props;
  // The order here is the order in the menu. The manual entry needs both its handler and its
  // label, and is left out if either is absent. 'chat' and 'manual' are taken as React keys, so
  // extra actions need others.
  const items = [
    { key: 'chat', label: chatLabel, onClick: onChat },
    ...extraActions,
    ...(onManual && manualLabel ? [{ key: 'manual', label: manualLabel, onClick: onManual }] : []),
  ];
  return (
    <Popup
      label={label}
      side="bottom"
      align="end"
      renderTrigger={(trigger) => (
        <Button {...trigger} type={type} size={size} icon={<ChevronDown size={14} />} iconPlacement="end">
          {label}
        </Button>
      )}
    >
      {(closing) =>
        items.map((item) => (
          <MenuItem key={item.key} onClick={closing(() => item.onClick())}>
            {item.label}
          </MenuItem>
        ))
      }
    </Popup>
  );
}
