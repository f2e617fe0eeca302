import { useTranslation } from 'react-i18next';
import type { MentionableConversation } from '../../../common/records/conversation.ts';
import { formatRelativeTime } from '../../base/language/relative-time.ts';
import { MenuNote } from '../../base/menus/menu.tsx';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import type { SelectedFile } from '../../state/files/selected-file.ts';
import { ComposerMenuOption, ComposerMenuPanel } from './ComposerMenuPanel.tsx';
import styles from './mention-menus.module.css';

interface MentionMenuProps<Item> {
  id: string;
  label: string;
  items: readonly Item[];
  activeIndex: number;
  loading: boolean;
  loadingText: string;
  emptyText: string;
  onHoverItem(index: number): void;
  onSelectItem(item: Item): void;
  onReachEnd?(): void;
}

export function FileMentionMenu(
  props: MentionMenuProps<SelectedFile> & { getSubtitle?(file: SelectedFile): string | undefined },
) {
  return <MentionMenu {...props} describe={(file) => props.getSubtitle?.(file) || file.relativePath || file.path} />;
}

export function SessionMentionMenu(props: MentionMenuProps<MentionableConversation>) {
  const { language } = useTranslation().i18n;
  const describe = ({ project, modified_at }: MentionableConversation) =>
    [project, formatRelativeTime(modified_at, language)].filter(Boolean).join(' · ');
  return <MentionMenu {...props} describe={describe} />;
}

function MentionMenu<Item extends { name: string }>(props: MentionMenuProps<Item> & { describe(item: Item): string }) {
  const { id, label, items, activeIndex, loading, onReachEnd } = props;
  return (
    <ComposerMenuPanel
      {...{ id, label, activeIndex, loading, onReachEnd }}
      itemCount={items.length}
      maxHeight="min(40vh, 320px)"
    >
      {[...items.entries()].map(([index, item]) => (
        <ComposerMenuOption
          key={index}
          id={`${id}-${index}`}
          className={styles.option}
          isActive={index === activeIndex}
          onHover={() => props.onHoverItem(index)}
          onClick={() => props.onSelectItem(item)}
        >
          <EllipsisText dir="auto">{item.name}</EllipsisText>
          <EllipsisText dir="auto" className={styles.subtitle}>
            {props.describe(item)}
          </EllipsisText>
        </ComposerMenuOption>
      ))}
      {(loading || items.length === 0) && <MenuNote>{loading ? props.loadingText : props.emptyText}</MenuNote>}
    </ComposerMenuPanel>
  );
}
