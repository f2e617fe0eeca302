/*
 * Draws the calls of a tool group one below another, each in the shape that suits it: a
 * confirmation card, a list of written files, a generated picture or a status box. `draw` tries
 * these in that order, so a call with confirmation details is shown as a request even if it also
 * has a result. Written files are gathered from the whole group beforehand and appear together in
 * one list.
 */
import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { ToolGroupItem } from '../../../../common/records/tool-call.ts';
import { asText } from '../../../base/values/fields.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import type { WriteFileDiff } from '../../../state/messages/display-item.ts';
import { FileChangesList } from '../changes/FileChangesList.tsx';
import { CollapsibleContent } from '../parts/CollapsibleContent.tsx';
import card from '../parts/card.module.css';
import { formatValue, joinLines } from '../parts/format.ts';
import type { Tone } from '../parts/marks.tsx';
import { ButlerDiagnoseButton } from '../tips/ButlerDiagnoseButton.tsx';
import { TipBox } from '../tips/TipBox.tsx';
import { ImageDisplay } from './ImageDisplay.tsx';
import { ToolConfirmationCard } from './ToolConfirmationCard.tsx';
import styles from './tools.module.css';

/** Four lines. */
const RESULT_HEIGHT = 84;
/**
 * A status missing here counts as still running: `ToolStatus` then takes the `info` tone and adds
 * a spinner.
 */
const END_TONES: Partial<Record<ToolGroupItem['status'], Tone>> = {
  Error: 'error',
  Success: 'success',
  Canceled: 'warning',
};

/** A group of tool calls outside an activity group. */
export function ToolGroupCard({ message: { id, conversation_id, content } }: { message: ChatMessage<'tool_group'> }) {
  // `flatMap` drops the calls that wrote no file, since an empty array adds nothing.
  const changes = content.flatMap((item) => writtenFile(item) ?? []);

  function draw(item: ToolGroupItem) {
    const { call_id, name, confirmationDetails: details, result_display: result } = item;
    // Binds the answer to this conversation, message and call, so that the card has to supply just
    // the chosen key.
    const confirm = (confirm_key: string) =>
      ipcBridge.conversation.confirmMessage.invoke({ conversation_id, call_id, msg_id: id, confirm_key });
    if (details) return <ToolConfirmationCard key={call_id} item={item} details={details} onConfirm={confirm} />;
    // The list takes the place of the first written file, found by object identity; later ones
    // give false, which React does not draw. With calls A (file), B (other) and C (file), the
    // result is the list of A and C, then B. If the first file's call has confirmation details, it
    // is drawn as a request before this line is reached.
    if (writtenFile(item)) return result === changes[0] && <FileChangesList key={call_id} id={id} changes={changes} />;
    if (name === 'ImageGeneration' && result && typeof result === 'object' && 'img_url' in result) {
      // The empty string stops ImageDisplay from falling back on the address as the picture's
      // name, as its default applies to undefined alone.
      return <ImageDisplay key={call_id} image={result.img_url} path={result.relative_path ?? ''} />;
    }
    return <ToolStatus key={call_id} {...item} />;
  }

  return <div className={card.stack}>{content.map(draw)}</div>;
}

/**
 * Shows the name, description and result of a call. A failed one uses a plain span for its
 * description and adds the butler button, whose text joins the same three parts.
 */
function ToolStatus({ name, status, description, result_display }: ToolGroupItem) {
  const { t } = useTranslation();
  const tone = END_TONES[status];
  const result = formatValue(result_display);
  const Description = status === 'Error' ? 'span' : EllipsisText;
  return (
    <TipBox tone={tone ?? 'info'}>
      <p className={card.line}>
        {status === 'Canceled' ? `${name} (${t('messages.canceledExecution')})` : name}
        {!tone && <Spinner size={14} />}
      </p>
      {description && <Description className={card.secondary}>{description}</Description>}
      {result && (
        <CollapsibleContent maxHeight={RESULT_HEIGHT}>
          <pre className={clsx(card.text, styles.result)}>{result}</pre>
        </CollapsibleContent>
      )}
      {status === 'Error' && <ButlerDiagnoseButton errorText={joinLines(name, description, asText(result_display))} />}
    </TipBox>
  );
}

/**
 * Returns the result itself and not a copy, which the identity check in `draw` relies on.
 */
function writtenFile({ name, result_display: result }: ToolGroupItem): WriteFileDiff | undefined {
  return name === 'WriteFile' && result && typeof result === 'object' && 'file_diff' in result ? result : undefined;
}
