/*
 * Decides how a permission message is shown and where its answer goes. In both components the raw
 * input is first tried as a form; failing that, the request becomes a `PermissionCard` with worded
 * options. The `call` built from the message identifies the request in whatever is sent back, and
 * `requestKey` identifies it within the page. A chosen option takes a different route for each
 * kind of message, while a refusal with a reason takes the same one, through `refusalOf`.
 */
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { describeToolPermission, isMediaQuote, toToolPermissionAnswer } from '../../../../common/permission-request.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { ElicitationForm } from './ElicitationForm.tsx';
import { parseElicitationSchema } from './elicitation.ts';
import { MediaQuoteDetails } from './MediaQuoteDetails.tsx';
import { PermissionCard } from './PermissionCard.tsx';
import { describeAcpPermission } from './permission.ts';

/** A request whose options are answered by value. */
export function ToolPermissionCard({ message }: { message: ChatMessage<'permission'> }) {
  const { t } = useTranslation();
  const { id, msg_id = '', conversation_id, content } = message;
  const call = { conversation_id, call_id: content.call_id, msg_id };
  const requestKey = `${id}:${call.call_id}`;
  const form = parseElicitationSchema(content.raw_input);
  // Only the form falls back to the message's own id when `msg_id` is empty; the card below sends
  // `call` as it is.
  if (form) return <ElicitationForm form={form} requestKey={requestKey} call={{ ...call, msg_id: msg_id || id }} />;
  // A media quote gets its details as children and no `refusal`, so no reason can be sent with it
  // from here.
  return (
    <PermissionCard
      {...describeToolPermission(content, t)}
      scope={content}
      input={content.raw_input}
      requestKey={requestKey}
      testIdPrefix="message-permission"
      onConfirm={(value) =>
        ipcBridge.conversation.confirmation.confirm.invoke({ ...call, ...toToolPermissionAnswer(content, value) })
      }
      refusal={isMediaQuote(content) ? undefined : refusalOf(call, content.options)}
    >
      {isMediaQuote(content) && <MediaQuoteDetails quote={content.raw_input} />}
    </PermissionCard>
  );
}

/** A request of an ACP agent, whose options are answered by id. */
export function AcpPermissionCard({ message }: { message: ChatMessage<'acp_permission'> }) {
  const { t } = useTranslation();
  const { id, conversation_id, content } = message;
  // This has to stay below the hook, which must run on every render, also when there is no tool
  // call to show.
  if (!content?.tool_call) return null;
  // An empty tool call id is replaced by the message id, so message "m" gets the key "m:m".
  const call = { conversation_id, call_id: content.tool_call.tool_call_id || id, msg_id: id };
  const requestKey = `${id}:${call.call_id}`;
  const form = parseElicitationSchema(content.tool_call.raw_input);
  if (form) return <ElicitationForm form={form} requestKey={requestKey} call={call} />;
  return (
    <PermissionCard
      {...describeAcpPermission(content, t)}
      scope={content}
      input={content.tool_call.raw_input}
      requestKey={requestKey}
      testIdPrefix="message-acp-permission"
      onConfirm={(confirm_key) => ipcBridge.conversation.confirmMessage.invoke({ ...call, confirm_key })}
      refusal={refusalOf(
        call,
        content.options?.map(({ option_id: value, kind }) => ({ value, kind })),
      )}
    />
  );
}

/** `plainValues` are those of the buttons that refuse without a word. Codex has two. */
function refusalOf(
  call: { conversation_id: string; call_id: string; msg_id: string },
  options: readonly { value?: string; kind?: string }[] = [],
) {
  // The value is "cancel" whichever option the request offered; the reason travels beside it.
  const onRefuse = (reason: string) =>
    ipcBridge.conversation.confirmation.confirm.invoke({ ...call, data: { value: 'cancel', reason } });
  // Options without a value drop out, as do other kinds: of "a" with `reject_once` and "b" with
  // `reject_always`, only "a" is left.
  const plainValues = options.flatMap(({ value, kind }) => (value && kind === 'reject_once' ? value : []));
  return { conversationId: call.conversation_id, requestId: call.call_id, onRefuse, plainValues };
}
