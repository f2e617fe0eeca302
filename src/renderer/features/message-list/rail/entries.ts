import type { TextMessageContent } from '../../../../common/records/message.ts';
import { collapseWhitespace, truncateWithEllipsis } from '../../../base/values/text.ts';
import { withoutMarkerBlocks } from '../../../state/messages/marker-blocks.ts';
import { isTextMessage, type Rows } from '../../../state/messages/rows.ts';

const ANCHOR_TEXT_MAX = 120;

export interface AnchorRailEntry {
  question: string;
  /** The first reply; empty until there is one. */
  answer: string;
  messageId: string;
  msgId?: string;
}

/** The entries are built anew with every change of the rows, whose texts can be long and mostly stay the same. */
const previews = new WeakMap<TextMessageContent, string>();

export function buildAnchorRailEntries(rows: Rows): AnchorRailEntry[] {
  const entries: AnchorRailEntry[] = [];
  for (const row of rows) {
    if (row.hidden || !isTextMessage(row)) continue;
    const open = entries.at(-1);
    if (row.position === 'right') {
      const question = previewOf(row.content);
      if (question) entries.push({ question, answer: '', messageId: row.id, msgId: row.msg_id });
    } else if (row.position === 'left' && open?.answer === '') {
      open.answer = previewOf(row.content);
    }
  }
  return entries;
}

/** The questions of the rows held, which include those asked since, behind the older ones that were fetched. */
export function joinEntries(fetched: AnchorRailEntry[], held: AnchorRailEntry[]): AnchorRailEntry[] {
  const keyOf = ({ msgId, messageId }: AnchorRailEntry) => msgId ?? messageId;
  const heldKeys = new Set(held.map(keyOf));
  return [...fetched.filter((entry) => !heldKeys.has(keyOf(entry))), ...held];
}

function previewOf(content: TextMessageContent): string {
  const known = previews.get(content);
  if (known !== undefined) return known;
  const preview = truncateWithEllipsis(
    collapseWhitespace(withoutMarkerBlocks(content.content) || content.content),
    ANCHOR_TEXT_MAX,
  );
  previews.set(content, preview);
  return preview;
}
