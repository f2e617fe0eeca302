/*
 * Draws a tool call reported over ACP. A call whose content is nothing but diffs becomes a bare
 * stack of file diffs; any other gets a heading that folds, with a status badge, the raw input, a
 * picture if the call has one, its content items and its id. The content items are built first,
 * because both layouts use them.
 */
import { clsx } from 'clsx';
import { FilePen, FileText, SquareTerminal, Wrench } from 'lucide-react';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { AcpToolCallItem, AcpToolCallUpdate } from '../../../../common/records/tool-call.ts';
import { asText } from '../../../base/values/fields.ts';
import { getImageFileName, getToolCallImagePath } from '../../../state/messages/tool-result.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import type { PanelPlace } from '../changes/FileChangesPanel.tsx';
import { SingleFileDiff } from '../changes/SingleFileDiff.tsx';
import { CodeText } from '../parts/CodeText.tsx';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { formatValue, toCodeFence } from '../parts/format.ts';
import { Label } from '../parts/marks.tsx';
import { useUnfolded } from '../parts/use-unfolded.ts';
import { ImageDisplay } from './ImageDisplay.tsx';
import styles from './tools.module.css';

const KINDS = new Map([
  ['edit', { icon: FilePen, label: 'File Edit' }],
  ['read', { icon: FileText, label: 'File Read' }],
  ['execute', { icon: SquareTerminal, label: 'Shell Command' }],
]);

/**
 * The fold state is asked for before the early return, since React needs the same hooks in the
 * same order on each render.
 */
export function MessageAcpToolCall(props: { message: ChatMessage<'acp_tool_call'>; onInspect(): void }) {
  const { update } = props.message.content;
  const [isOpen, setOpen] = useUnfolded(`call:${props.message.id}`, true);
  if (!update) return null;
  const { tool_call_id, kind = '', title, status, rawInput, content = [] } = update;
  // Items have no id of their own, so their place in the list serves: the second item of call `c1`
  // gets `c1:1`. This holds as long as items keep their places between updates.
  const items = [...content.entries()].map(([place, item]) => (
    <ToolCallContentItem key={place} id={`${tool_call_id}:${place}`} item={item} onInspect={props.onInspect} />
  ));
  // The length check matters, because `every` is true for an empty list: a call without content
  // would otherwise draw an empty stack and lose its heading.
  if (content.length > 0 && content.every(({ type }) => type === 'diff')) {
    return <div className={card.stack}>{items}</div>;
  }

  // An unlisted kind gets the wrench and its own name as label.
  const { icon: Icon, label } = KINDS.get(kind) ?? { icon: Wrench, label: kind };
  const imagePath = getToolCallImagePath(update);
  // The subtitle stands in the heading while the card is closed, as the open card shows the input
  // and picture themselves. A closed `read` call without title or textual input, but with the
  // picture `a.png`, could read `File Read · a.png`.
  const subtitle = asText(rawInput)?.trim() || (imagePath && getImageFileName(imagePath));
  return (
    <div className={clsx(card.stack, styles.call)}>
      <Disclosure
        icon={<Icon size={14} aria-hidden />}
        suffix={<AcpToolCallStatusBadge status={status} />}
        isOpen={isOpen}
        onToggle={setOpen}
      >
        {[title || label, !isOpen && subtitle].filter(Boolean).join(' · ')}
      </Disclosure>
      {isOpen && (
        <>
          <RawInput value={rawInput} />
          {imagePath && <ImageDisplay image={imagePath} />}
          {items}
          <p className={card.caption}>Tool Call ID: {tool_call_id}</p>
        </>
      )}
    </div>
  );
}

/**
 * The two unfinished states get a coloured label; another status is shown as it came, and a
 * missing one draws nothing.
 */
function AcpToolCallStatusBadge({ status }: Pick<AcpToolCallUpdate, 'status'>) {
  if (status === 'pending') return <Label tone="info">Pending</Label>;
  if (status === 'in_progress') return <Label tone="warning">In Progress</Label>;
  return status && <Label>{status}</Label>;
}

function RawInput({ value }: { value: unknown }) {
  const text = formatValue(value);
  if (!text) return null;
  // Text goes through a code fence into the Markdown view, while other values are shown in their
  // formatted form as code.
  return typeof value === 'string' ? <MarkdownView>{toCodeFence(text)}</MarkdownView> : <CodeText>{text}</CodeText>;
}

function ToolCallContentItem({ item, ...place }: PanelPlace & { item: AcpToolCallItem }) {
  if (item.type === 'diff') {
    return <SingleFileDiff path={item.path} oldText={item.old_text} newText={item.new_text} {...place} />;
  }
  // Content that is not text, or whose text is empty, is left out rather than drawn as an empty
  // frame.
  if (item.type !== 'content' || item.content?.type !== 'text' || !item.content.text) return null;
  return (
    <div className={clsx(card.frame, styles.text)}>
      <MarkdownView>{item.content.text}</MarkdownView>
    </div>
  );
}
