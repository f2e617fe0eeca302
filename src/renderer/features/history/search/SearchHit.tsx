/*
 * Draws one found message as a button with its conversation, its time and a snippet in which the
 * keyword is marked. The preview loses its Markdown if the keyword survives that, is then cut
 * around the keyword, and is split into pieces last, so the highlight never has to be carried
 * through the cut.
 */
import { clsx } from 'clsx';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { MessageSearchHit } from '../../../../common/records/message.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { findDirection, splitAtKeyword } from '../../../base/values/text.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { ConversationAvatar } from '../ConversationAvatar.tsx';
import styles from './SearchDialog.module.css';
import { buildSearchSnippet, withoutMarkdown } from './snippet.ts';

const TIME_FORMAT = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const;

export function SearchHit({ hit, keyword, onOpen }: { hit: MessageSearchHit; keyword: string; onOpen(): void }) {
  const { t, i18n } = useTranslation();
  const { conversation, message_created_at, preview_text } = hit;
  // A search for two asterisks finds nothing once the marks are gone: the split gives a single
  // piece, and the raw preview is used instead.
  const plain = withoutMarkdown(preview_text);
  // The marks themselves may be what was searched for.
  const text = splitAtKeyword(plain, keyword).length > 1 ? plain : preview_text;
  return (
    <button type="button" className={styles.hit} data-search-stop onClick={onOpen}>
      <span className={styles.source}>
        <ConversationAvatar conversation={conversation} />
        <EllipsisText className={styles.name}>
          {conversation.name || t('conversation.historySearch.untitled')}
        </EllipsisText>
        {message_created_at > 0 && (
          <time className={styles.time}>{formatDateTime(message_created_at, i18n.language, TIME_FORMAT)}</time>
        )}
      </span>
      <span className={styles.snippet} dir={findDirection(text)} translate="no">
        {highlightKeyword(buildSearchSnippet(text, keyword), keyword)}
      </span>
    </button>
  );
}

function highlightKeyword(text: string, keyword: string): ReactNode[] {
  // Pieces alternate between other text and matches, beginning with other text, so the odd
  // positions are matches. Splitting "axb A.b(" at "a.b(" gives "axb ", "A.b(" and an empty piece;
  // only position 1 is marked, in the letter case of the message.
  return [...splitAtKeyword(text, keyword).entries()].map(([position, piece]) =>
    position % 2 === 0 ? (
      piece
    ) : (
      <mark key={position} className={clsx('conversation-search-modal__highlight', styles.highlight)}>
        {piece}
      </mark>
    ),
  );
}
