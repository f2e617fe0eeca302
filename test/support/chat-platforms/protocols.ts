import { type ChatMessage, type Protocol, SECRET } from './stand-in.ts';

const withToken = { toCredentials: (token: string) => ({ token }), toTestBody: (token: string) => ({ token }) };

const telegram: Protocol = {
  ...withToken,
  refusal: /Unauthorized/,
  maxTextLength: 4_096,
  tellsReplies: true,
  refuse: (reason) => [400, { ok: false, error_code: 400, description: `Bad Request: ${reason}` }],
  async answer({ path, body }, { check, findWriter, poll, post }) {
    const [, token, method] = /^\/bot(.*)\/(\w+)$/.exec(path) ?? [];
    const ok = (result: unknown): [number, object] => [200, { ok: true, result }];
    if (method === 'getMe' ? !check(token) : token !== SECRET)
      return [401, { ok: false, error_code: 401, description: 'Unauthorized' }];
    if (method === 'getMe') return ok({ id: 1, is_bot: true, username: 'helper_bot' });
    if (method === 'sendMessage') {
      const { text, entities = [], reply_parameters: reply, message_thread_id: thread } = body;
      if (entities.some(({ offset = 0, length = 0 }) => length < 1 || offset + length > text.length))
        return telegram.refuse('ENTITY_BOUNDS_INVALID');
      const person = reply && findWriter(reply.message_id);
      const showsPreviews = !body.link_preview_options?.is_disabled;
      return ok({ message_id: post(text, { person, thread, showsPreviews }) });
    }
    return ok(
      (await poll(body.offset ?? 0)).map(({ place, message }) => ({
        update_id: place,
        message: { ...toTelegram(message), reply_to_message: findOriginal(message) },
      })),
    );
  },
};

function toTelegram({ id, user, text, group, thread, hasPicture, fields }: ChatMessage) {
  return {
    message_id: id,
    date: 1_800_000_000,
    from: { id: user, is_bot: false, first_name: 'Ada' },
    chat: group ? { id: -7, type: 'group' } : { id: user, type: 'private' },
    ...(thread && { is_topic_message: true, message_thread_id: thread }),
    [hasPicture ? 'caption' : 'text']: group === 'mentioning' ? `@helper_bot ${text}` : text,
    ...fields,
  };
}

/** In a topic, what replies to nothing replies to the notice of its beginning. */
function findOriginal({ repliesTo, thread }: ChatMessage) {
  if (!repliesTo) return thread && { message_id: thread, from: { id: 42 }, forum_topic_created: { name: 'Topic' } };
  if ('user' in repliesTo) return toTelegram(repliesTo);
  return { message_id: repliesTo.id, from: { id: 1, is_bot: true }, text: repliesTo.text };
}

/** An app hears and says only what its scopes allow. */
export const createSlack = (scopes = ['chat:write', 'im:history', 'app_mentions:read']): Protocol => ({
  ...withToken,
  // The test does not see the app token, so it is that one which enabling must check.
  toCredentials: (secret) => ({ token: SECRET, app_token: secret }),
  refusal: /invalid_auth/,
  maxTextLength: 40_000,
  refuse: (reason) => [200, { ok: false, error: reason }],
  answer({ path, body, bearer }, { check, post, socketUrl }) {
    if (path === '/auth.test' ? !check(bearer) : bearer !== SECRET) return [200, { ok: false, error: 'invalid_auth' }];
    const headers = { 'x-oauth-scopes': scopes.join(',') };
    if (path !== '/chat.postMessage')
      return [200, { ok: true, user: 'helper_bot', user_id: 'UBOT', url: socketUrl }, headers];
    if (!scopes.includes('chat:write')) return [200, { ok: false, error: 'missing_scope' }, headers];
    const [, person, text] = /^(?:<@U(\d+)> )?(.*)$/s.exec(body.text) ?? [];
    const showsPreviews = body.unfurl_links !== 'false' || body.unfurl_media !== 'false';
    const thread = Number.parseInt(body.thread_ts, 10) || undefined;
    const id = post(text ?? '', { person: person ? Number(person) : undefined, thread, showsPreviews });
    return [200, { ok: true, ts: `${id}.0` }, headers];
  },
  onSocket: (socket) => socket.send('{"type":"hello","num_connections":1}'),
  toFrame({ id, user, text: typed, group, thread, hasPicture, fields }) {
    if (!scopes.includes(group ? 'app_mentions:read' : 'im:history')) return undefined;
    // All that is said in the group belongs to one thread, unless another is named.
    const place = group
      ? { channel: 'C7', channel_type: 'channel', thread_ts: `${thread ?? 1}.0` }
      : { channel: `D${user}`, channel_type: 'im' };
    // The name of a file looks like a host's to Slack.
    const text = typed.replace(/\w+\.md/g, '<http://$&|$&>');
    const said = group === 'mentioning' ? { type: 'app_mention', text: `<@UBOT> ${text}` } : { type: 'message', text };
    const files = hasPicture ? [{}] : undefined;
    const event = { ...place, ...said, user: `U${user}`, ts: `${id}.0`, files, ...fields };
    return JSON.stringify({ type: 'events_api', envelope_id: `e${id}`, payload: { event } });
  },
});

// Bits of what a bot asks for, and of a message.
const [GUILDS, GUILD_MESSAGES, DIRECT_MESSAGES, SUPPRESS_EMBEDS] = [1 << 0, 1 << 9, 1 << 12, 1 << 2];

/** A bot is told of the servers to which it has been invited. */
export const createDiscord = (servers = ['7']): Protocol => ({
  ...withToken,
  refusal: /Unauthorized/,
  maxTextLength: 2_000,
  tellsReplies: true,
  refuse: (message) => [400, { code: 50035, message }],
  answer({ path, body, bearer }, { check, findWriter, post, socketUrl }) {
    if (path.includes('/users/') ? !check(bearer) : bearer !== SECRET)
      return [401, { code: 0, message: '401: Unauthorized' }];
    if (path.endsWith('/messages')) {
      const person = body.message_reference && findWriter(body.message_reference.message_id);
      const key = body.enforce_nonce && body.nonce;
      return [200, { id: `${post(body.content, { person, key, showsPreviews: !(body.flags & SUPPRESS_EMBEDS) })}` }];
    }
    const session_start_limit = { total: 1000, remaining: 1000, reset_after: 1000, max_concurrency: 1 };
    return [200, { id: '1', username: 'helper_bot', url: socketUrl, shards: 1, session_start_limit }];
  },
  onSocket(socket, stage) {
    const ready = {
      session_id: 's',
      resume_gateway_url: stage.socketUrl,
      guilds: servers.map((id) => ({ id, unavailable: true })),
    };
    const send = (frame: object) => socket.send(JSON.stringify(frame));
    socket.on('message', (data) => {
      const { op, d } = JSON.parse(String(data));
      if (op === 1) send({ op: 11 });
      if (op === 2) {
        stage.intents = d.intents;
        send({ op: 0, s: 1, t: 'READY', d: ready });
        const roles = [{ id: '7' }, { id: '55', tags: { bot_id: '1' } }];
        for (const id of d.intents & GUILDS ? servers : []) send({ op: 0, s: 1, t: 'GUILD_CREATE', d: { id, roles } });
      }
      if (op === 6) send({ op: 0, s: 1, t: 'RESUMED', d: {} });
    });
    send({ op: 10, d: { heartbeat_interval: 40_000 } });
  },
  toFrame({ id, user, text, group, repliesTo, hasPicture, fields }, { intents }) {
    if (!(intents & (group ? GUILD_MESSAGES : DIRECT_MESSAGES))) return undefined;
    const said = {
      content: text,
      ...(group === 'mentioning' && { content: `<@1> ${text}`, mentions: [{ id: '1' }] }),
      ...(group === 'mentioning the role' && { content: `<@&55> ${text}`, mention_roles: ['55'] }),
      referenced_message: repliesTo && {
        id: `${repliesTo.id}`,
        author: { id: 'user' in repliesTo ? `${repliesTo.user}` : '1' },
        content: repliesTo.text,
      },
    };
    const place = group ? { guild_id: '7', channel_id: '70' } : { channel_id: `${user}0` };
    const attachments = hasPicture ? [{}] : [];
    const d = { ...said, ...place, id: `${id}`, author: { id: `${user}`, username: 'ada' }, attachments, ...fields };
    return JSON.stringify({ op: 0, s: id + 1, t: 'MESSAGE_CREATE', d });
  },
});

const lark: Protocol = {
  toCredentials: (app_secret) => ({ app_id: 'cli_0123456789abcdef', app_secret }),
  toTestBody: (secret) => ({ token: '', extra_config: lark.toCredentials(secret) }),
  refusal: /app secret invalid/,
  maxTextLength: 150_000,
  tellsReplies: true,
  refuse: (msg) => [400, { code: 230001, msg }],
  limit: [400, { code: 99991400, msg: 'request trigger frequency limit' }],
  answer({ path, body, bearer }, { check, findWriter, post, socketUrl }) {
    if (path.includes('tenant_access_token')) {
      return [
        200,
        check(body.app_secret)
          ? { code: 0, tenant_access_token: 't', expire: 7200 }
          : { code: 10014, msg: 'app secret invalid' },
      ];
    }
    if (path === '/callback/ws/endpoint') {
      const ClientConfig = { PingInterval: 120, ReconnectCount: -1, ReconnectInterval: 120, ReconnectNonce: 30 };
      return [200, { code: 0, data: { URL: `${socketUrl}?a=1&device_id=1&service_id=1`, ClientConfig } }];
    }
    if (bearer !== 't') return [400, { code: 99991661, msg: 'Missing access token' }];
    if (path.includes('/messages')) {
      const original = /om_(\d+)\/reply$/.exec(path)?.[1];
      const person = original === undefined ? undefined : findWriter(original);
      const details = { person, key: body.uuid, showsPreviews: false };
      return [200, { code: 0, data: { message_id: `om_${post(JSON.parse(body.content).text, details)}` } }];
    }
    return [200, { code: 0, bot: { open_id: 'ou_bot', app_name: 'helper_bot' } }];
  },
  // Any frame answers a ping.
  onSocket: (socket) => socket.on('message', () => socket.send(Buffer.from([8, 0, 16, 0, 24, 1, 32, 0]))),
  toFrame({ id, user, text, group, repliesTo, hasPicture, fields }) {
    const isMention = group === 'mentioning';
    const said = isMention ? `@_user_1 ${text}` : text;
    const message = {
      message_id: `om_${id}`,
      parent_id: repliesTo && `om_${repliesTo.id}`,
      chat_id: group ? 'oc_7' : `oc_${user}`,
      chat_type: group ? 'group' : 'p2p',
      content: JSON.stringify(hasPicture ? { content: [[{ tag: 'img' }], [{ text: said }]] } : { text: said }),
      mentions: isMention ? [{ key: '@_user_1', id: { open_id: 'ou_bot' } }] : undefined,
      ...fields,
    };
    const event = { message, sender: { sender_type: 'user', sender_id: { open_id: `ou_${user}` } } };
    const payload = JSON.stringify({ schema: '2.0', header: { event_type: 'im.message.receive_v1' }, event });
    const headers = Object.entries({ type: 'event', message_id: `f${id}`, sum: '1', seq: '0' }).map(([key, value]) =>
      toField(5, Buffer.concat([toField(1, Buffer.from(key)), toField(2, Buffer.from(value))])),
    );
    // Protocol Buffers: the sequence and log numbers, the service, and "data" as the kind of frame.
    return Buffer.concat([Buffer.from([8, 0, 16, 0, 24, 1, 32, 1]), ...headers, toField(8, Buffer.from(payload))]);
  },
};

const dingtalk: Protocol = {
  toCredentials: (client_secret) => ({ client_id: 'ding1', client_secret }),
  toTestBody: (app_secret) => ({ token: 'ding1', extra_config: { app_secret } }),
  refusal: /invalid clientId or secret/,
  maxTextLength: 20_000,
  refuse: (message) => [400, { message }],
  answer({ path, body }, { check, post, socketUrl }) {
    if (path.endsWith('/accessToken') && !check(body.appSecret))
      return [400, { message: 'invalid clientId or secret' }];
    if (path === '/webhook' || path.includes('/robot/')) {
      const said = body.text?.content ?? JSON.parse(body.msgParam).content;
      const [, person, text] = /^(?:@user(\d+) )?(.*)$/s.exec(said) ?? [];
      post(text ?? '', { person: person ? Number(person) : undefined, showsPreviews: false });
    }
    return [200, { errcode: 0, accessToken: 't', expireIn: 7200, endpoint: socketUrl, ticket: 'k' }];
  },
  toFrame({ id, user, text, group, fields }, { url }) {
    const data = JSON.stringify({
      msgId: `m${id}`,
      conversationId: group ? 'c7' : `c${user}`,
      conversationType: group ? '2' : '1',
      isInAtList: group && group === 'mentioning',
      senderId: `s${user}`,
      senderStaffId: `${user}`,
      senderNick: `user${user}`,
      sessionWebhook: `${url}/webhook`,
      // That of a group has expired, so that the other way to answer is used too.
      sessionWebhookExpiredTime: group ? 1 : Date.now() + 3_600_000,
      text: { content: text },
      ...fields,
    });
    return JSON.stringify({
      type: 'CALLBACK',
      headers: { topic: '/v1.0/im/bot/messages/get', messageId: `f${id}` },
      data,
    });
  },
};

const weixinLogin = { questions: 0, isProven: false };
const weixin: Protocol = {
  toCredentials: (bot_token) => ({ account_id: 'bot@im', bot_token }),
  refusal: /session has expired/,
  maxTextLength: 20_000,
  refuse: (errmsg) => [200, { ret: -2, errmsg }],
  async answer({ path, body, bearer }, { poll, post, url }) {
    if (path.includes('get_bot_qrcode')) return [200, { qrcode: 'q', qrcode_img_content: 'https://login.example/q' }];
    if (path.includes('get_qrcode_status')) {
      // The login's last message is what the person did with the code.
      const step = (await poll(0)).at(-1)?.message.text ?? 'wait';
      weixinLogin.questions += 1;
      weixinLogin.isProven ||= path.endsWith('&verify_code=42');
      // The gateway before the service gives up now and then.
      if (weixinLogin.questions % 2 === 1) return [524, {}];
      const status = step === 'need_verifycode' && weixinLogin.isProven ? 'scaned' : step;
      return [200, { status, bot_token: SECRET, ilink_bot_id: 'bot@im', baseurl: url }];
    }
    if (bearer !== SECRET) return [200, { errcode: -14, errmsg: 'session timeout' }];
    if (path.endsWith('/sendmessage')) {
      const { context_token, item_list } = body.msg;
      if (!context_token) return weixin.refuse('no context');
      post(item_list[0].text_item.text, { showsPreviews: false });
      return [200, { ret: 0 }];
    }
    const from = Number(body.get_updates_buf);
    const news = await poll(from);
    const msgs = news.map(({ message: { id, user, text, group, hasPicture, fields } }) => ({
      message_id: id,
      message_type: 1,
      from_user_id: `${user}@im`,
      group_id: group && 'g7',
      context_token: `context-${id}`,
      item_list: [{ type: 1, text_item: { text } }, ...(hasPicture ? [{ type: 2 }] : [])],
      ...fields,
    }));
    return [200, { ret: 0, msgs, get_updates_buf: `${from + news.length}` }];
  },
};

export const PROTOCOLS = { telegram, slack: createSlack(), discord: createDiscord(), lark, dingtalk, weixin };

function toField(number: number, bytes: Buffer): Buffer {
  const length = bytes.length < 128 ? [bytes.length] : [(bytes.length & 127) | 128, bytes.length >> 7];
  return Buffer.concat([Buffer.from([(number << 3) | 2, ...length]), bytes]);
}
