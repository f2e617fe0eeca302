import { EventEmitter } from 'node:events';
import { DWClient, type DWClientDownStream, TOPIC_ROBOT } from 'dingtalk-stream';
import { z } from 'zod';
import { parseJson } from '../../../../common/values.ts';
import {
  type Credentials,
  type IncomingMessage,
  type Link,
  type Platform,
  Refusal,
  type ReplyAddress,
} from '../platform.ts';
import { cacheToken, readAddressSetting, requestJson } from './http.ts';

const GROUP_CHAT = '2';

const tokenSchema = z.object({ accessToken: z.string(), expireIn: z.number() });
/** DingTalk answers as if it had sent the text, also when it has not. */
const sentSchema = z.object({
  flowControlledStaffIdList: z.array(z.string()).nullish(),
  invalidStaffIdList: z.array(z.string()).nullish(),
});
const endpointSchema = z.object({ endpoint: z.string(), ticket: z.string() });
const messageSchema = z.object({
  msgId: z.string(),
  conversationId: z.string(),
  conversationType: z.string(),
  senderId: z.string(),
  senderStaffId: z.string().optional(),
  senderNick: z.string().optional(),
  isInAtList: z.boolean().optional(),
  robotCode: z.string().optional(),
  sessionWebhook: z.string().optional(),
  sessionWebhookExpiredTime: z.number().default(0),
  text: z.object({ content: z.string() }).optional(),
});

export const platform: Platform = {
  async test(credentials, signal) {
    await fetchToken(credentials, signal);
    return undefined;
  },

  async connect(credentials, link) {
    const { signal } = link;
    const getToken = cacheToken(() => fetchToken(credentials, signal));
    await getToken();
    await openStream(credentials, link);

    async function sendAsRobot({ group, staff, robot }: ReplyAddress, content: string): Promise<void> {
      const [path, target] = group
        ? ['groupMessages/send', { openConversationId: group }]
        : ['oToMessages/batchSend', { userIds: [staff] }];
      const body = {
        ...target,
        robotCode: robot ?? credentials.client_id,
        msgKey: 'sampleText',
        msgParam: JSON.stringify({ content }),
      };
      const headers = { 'x-acs-dingtalk-access-token': await getToken() };
      const sent = await requestJson(toUrl(`robot/${path}`), sentSchema, { signal, body, headers });
      if (sent.flowControlledStaffIdList?.length) throw new Error('DingTalk holds back what this person is sent');
      if (sent.invalidStaffIdList?.length) throw new Refusal('DingTalk no longer knows whom it is for');
    }

    return {
      async send(address, text) {
        // DingTalk knows no replies, and in a group several people may be waiting for one.
        const content = address.person ? `@${address.person} ${text}` : text;
        if (address.webhook && Date.now() < Number(address.webhookExpiry)) {
          const body = { msgtype: 'text', text: { content } };
          const { errcode } = await requestJson(address.webhook, z.object({ errcode: z.number() }), { signal, body });
          if (errcode === 0) return undefined;
        }
        await sendAsRobot(address, content);
        return undefined;
      },
    };
  },
};

/** The client's own `connect` hides failures and knows only the real address, so its two steps are taken here. */
async function openStream({ client_id: clientId = '', client_secret: clientSecret = '' }: Credentials, link: Link) {
  const body = { clientId, clientSecret, subscriptions: [{ type: 'CALLBACK', topic: TOPIC_ROBOT }] };
  const { endpoint, ticket } = await requestJson(toUrl('gateway/connections/open'), endpointSchema, {
    signal: link.signal,
    body,
  });
  link.signal.throwIfAborted();

  class StreamClient extends DWClient {
    override onDownStream(data: string): void {
      try {
        super.onDownStream(data);
        if (!this.connected) link.lose(new Error('DingTalk asked for a new connection'));
      } catch (error) {
        link.lose(error);
      }
    }
  }
  const client = new StreamClient({ clientId, clientSecret, keepAlive: true });
  client.config.autoReconnect = false;
  Reflect.set(client, 'dw_url', `${endpoint}?ticket=${ticket}`);
  client.on(TOPIC_ROBOT, ({ headers, data }: DWClientDownStream) => {
    const message = readMessage(parseJson(data));
    if (message) link.receive(message);
    client.socketCallBackResponse(headers.messageId, null);
  });
  const opening = client._connect();
  link.signal.addEventListener('abort', () => client.disconnect());
  const socket: unknown = Reflect.get(client, 'socket');
  if (socket instanceof EventEmitter)
    socket.once('close', () => link.lose(new Error('DingTalk closed the connection')));
  await opening;
}

async function fetchToken({ client_id, client_secret }: Credentials, signal: AbortSignal) {
  const body = { appKey: client_id, appSecret: client_secret };
  const { accessToken, expireIn } = await requestJson(toUrl('oauth2/accessToken'), tokenSchema, { signal, body });
  return { token: accessToken, lifeSeconds: expireIn };
}

function toUrl(path: string): string {
  return `${readAddressSetting('dingtalk') ?? 'https://api.dingtalk.com'}/v1.0/${path}`;
}

function readMessage(raw: unknown): IncomingMessage | undefined {
  const message = messageSchema.safeParse(raw).data;
  const isGroup = message?.conversationType === GROUP_CHAT;
  if (!message || (isGroup && !message.isInAtList)) return undefined;
  return {
    id: message.msgId,
    userId: message.senderStaffId ?? message.senderId,
    userName: message.senderNick,
    chatId: message.conversationId,
    isGroup,
    text: message.text?.content ?? '',
    address: {
      webhook: message.sessionWebhook,
      webhookExpiry: String(message.sessionWebhookExpiredTime),
      group: isGroup ? message.conversationId : undefined,
      person: isGroup ? message.senderNick : undefined,
      staff: message.senderStaffId,
      robot: message.robotCode,
    },
  };
}
