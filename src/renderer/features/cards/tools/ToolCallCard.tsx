/*
 * Shows an edit call as a file diff and other calls as a step row. If `toToolStepItems` yields no
 * step, the bare tool name stands in, so the card is not empty.
 */
import type { ChatMessage } from '../../../../common/records/message.ts';
import { isRecord } from '../../../../common/values.ts';
import { ToolStepRow } from '../activity/ToolStepRow.tsx';
import { toToolStepItems } from '../activity/tool-steps.ts';
import { SingleFileDiff } from '../changes/SingleFileDiff.tsx';
import card from '../parts/card.module.css';

/** A single tool call outside an activity group. */
export function ToolCallCard({ message }: { message: ChatMessage<'tool_call'> }) {
  const { name, args, input } = message.content;
  if (name === 'replace' || name === 'Edit') {
    // Looks in `args` first, then in `input`. Because of `??` an empty string in `args` counts as
    // found, so a deletion keeps its empty new text.
    const read = (field: string) => args?.[field] ?? (isRecord(input) ? input[field] : undefined);
    return (
      <SingleFileDiff
        id={message.id}
        path={read('file_path')}
        oldText={read('old_string')}
        newText={read('new_string')}
      />
    );
  }
  const [step] = toToolStepItems(message);
  return <div className={card.stack}>{step ? <ToolStepRow step={step} /> : name}</div>;
}
