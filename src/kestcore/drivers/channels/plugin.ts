import { randomBytes } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { ApiPluginStatus } from '../../../common/api/channel-mappers.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { errorMessage, rootMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { withoutSecrets } from '../../base/secrets/service.ts';
import { untilAborted, withinTime } from '../../base/waiting.ts';
import { CATALOGUE, type PlatformId } from './catalogue.ts';
import type { ChannelContext } from './parts.ts';
import {
  type Connection,
  type Credentials,
  type IncomingMessage,
  type Link,
  RateLimit,
  Refusal,
  type ReplyAddress,
} from './platform.ts';
import type { PluginRow } from './store.ts';

const CONNECT_TIMEOUT_MS = 30_000;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** A connection that lasted this long was sound, and the pauses begin short again. */
const SOUND_CONNECTION_MS = 60_000;
const MAX_SEND_ATTEMPTS = 10;
/** Discord takes keys of up to 25 characters. */
const KEY_BYTES = 12;

type State = { status: 'disabled' | 'connecting' | 'connected' | 'reconnecting' | 'error'; error?: string };

/** The bot of one platform: its credentials, a connection that is kept up, and the truth about it. */
export function createPlugin(
  { broadcast, secrets, stopping, store }: Pick<ChannelContext, 'broadcast' | 'secrets' | 'stopping' | 'store'>,
  id: PlatformId,
  receive: Link['receive'],
) {
  const { name, requiredCredentials, load } = CATALOGUE[id];
  const inTurn = createSerialQueue();
  let state: State = { status: 'disabled' };
  let running: AbortController | undefined;
  let connected = Promise.withResolvers<Connection & Pick<Link, 'lose'>>();
  let credentials: Credentials = {};
  /** What is wrong although the bot is connected: in general, and with the last text that was sent. */
  let warnings: { connection?: string; sending?: string } = {};

  function describe(): ApiPluginStatus {
    const row = store.findPlugin(id);
    return {
      ...state,
      plugin_id: id,
      type: id,
      name,
      enabled: row?.is_enabled === 1,
      connected: state.status === 'connected',
      error: state.error ?? getWarning(),
      has_token: row !== undefined,
      bot_username: row?.bot_username ?? undefined,
      last_connected: row?.last_connected ?? undefined,
      active_users: store.listUsers().filter(({ platform_type }) => platform_type === id).length,
      is_extension: false,
    };
  }

  function announce(next: State): void {
    if (next.status !== 'connected') {
      if (state.status === 'connected') connected = Promise.withResolvers();
      warnings = {};
    }
    state = next;
    broadcast('channel.plugin-status-changed', { plugin_id: id, status: describe() });
  }

  const getWarning = () => Object.values(warnings).filter(Boolean).join('\n') || undefined;

  function warn(changes: typeof warnings): void {
    const former = getWarning();
    warnings = { ...warnings, ...changes };
    if (state.status === 'connected' && getWarning() !== former) announce(state);
  }

  function patchRow(changes: Partial<PluginRow>): void {
    const row = store.findPlugin(id);
    if (row) store.savePlugin({ ...row, ...changes });
  }

  const explain = (error: unknown) => explainFailure(error, credentials);

  /** One connection, from its start to its end. Resolves with the reason of the end. */
  async function holdConnection(stopped: AbortSignal, onConnected: () => void): Promise<unknown> {
    const lost = new AbortController();
    const signal = AbortSignal.any([lost.signal, stopped]);
    const link: Link = {
      signal,
      lose: (reason) => lost.abort(reason),
      warn: (connection) => signal.aborted || warn({ connection }),
      receive(message: IncomingMessage) {
        signal.throwIfAborted();
        receive(message);
      },
      remember(values) {
        signal.throwIfAborted();
        credentials = { ...credentials, ...values };
        patchRow({ sealed_credentials: secrets.seal(JSON.stringify(credentials)) });
      },
    };
    try {
      const connecting = load().then(({ platform }) => platform.connect(credentials, link));
      const onTimeout = () => new Error(`${name} did not answer`);
      const connection = await withinTime(untilAborted(connecting, signal), CONNECT_TIMEOUT_MS, onTimeout);
      signal.throwIfAborted();
      patchRow({ bot_username: connection.botUsername ?? null, last_connected: Date.now() });
      announce({ status: 'connected' });
      connected.resolve({ ...connection, lose: link.lose });
      onConnected();
      await untilAborted(new Promise(() => {}), signal);
    } catch (error) {
      lost.abort(error);
    }
    return signal.reason;
  }

  async function keepConnected(stopped: AbortSignal, tellOutcome: (refusal?: string) => void): Promise<void> {
    for (let failures = 0; ; failures += 1) {
      const startedAtMs = performance.now();
      const reason = await holdConnection(stopped, tellOutcome);
      if (stopped.aborted) return tellOutcome();
      const error = explain(reason);
      console.warn(`[channels] ${name} is not connected: ${error}`);
      announce({ status: reason instanceof Refusal ? 'error' : 'reconnecting', error });
      if (reason instanceof Refusal) return tellOutcome(error);
      tellOutcome();
      if (performance.now() - startedAtMs > SOUND_CONNECTION_MS) failures = 0;
      await pauseAfter(reason, failures, stopped);
    }
  }

  /** Does what the stored row says. Resolves after the first attempt: with the platform's words, if it refused. */
  async function applyRow(): Promise<string | undefined> {
    running?.abort();
    const row = store.findPlugin(id);
    if (!row?.is_enabled) return void announce({ status: 'disabled' });
    try {
      credentials = JSON.parse(secrets.open(row.sealed_credentials));
    } catch (error) {
      announce({ status: 'error', error: errorMessage(error) });
      return errorMessage(error);
    }
    running = new AbortController();
    const stopped = AbortSignal.any([running.signal, stopping]);
    const outcome = Promise.withResolvers<string | undefined>();
    announce({ status: 'connecting' });
    keepConnected(stopped, outcome.resolve).catch((error: unknown) => {
      outcome.resolve(undefined);
      if (!stopped.aborted) console.error(`[channels] ${name} has stopped: ${explain(error)}`);
    });
    return outcome.promise;
  }

  /** With the stored credentials, unless others are given. When the platform refuses, all is as it was before. */
  async function enable(given: Credentials | undefined): Promise<void> {
    const former = store.findPlugin(id);
    const missing = given ? requiredCredentials.filter((key) => !given[key]) : former ? [] : requiredCredentials;
    if (missing.length > 0) throw new ApiError('BAD_REQUEST', `${name} needs these credentials: ${missing.join(', ')}`);
    running?.abort();
    const row = given
      ? {
          platform: id,
          sealed_credentials: secrets.seal(JSON.stringify(given)),
          bot_username: null,
          last_connected: null,
        }
      : former;
    if (row) store.savePlugin({ ...row, is_enabled: 1 });

    const refusal = await applyRow();
    if (refusal === undefined) return;
    if (former) store.savePlugin(former);
    else store.removePlugin(id);
    void applyRow();
    throw new ApiError('BAD_REQUEST', refusal);
  }

  function disable(): Promise<void> {
    // An attempt to connect that is under way must not hold this up.
    running?.abort();
    return inTurn(async () => {
      patchRow({ is_enabled: 0 });
      await applyRow();
    });
  }

  /** Waits for a connection, and tries again while that may help. What it throws holds no secret. */
  async function send(address: ReplyAddress, text: string, signal: AbortSignal): Promise<string | undefined> {
    const key = randomBytes(KEY_BYTES).toString('hex');
    for (let failures = 0; ; failures += 1) {
      const connection = await untilAborted(connected.promise, signal);
      try {
        const messageId = await connection.send(address, text, key);
        warn({ sending: undefined });
        return messageId;
      } catch (error) {
        const disturbance = error instanceof RateLimit ? undefined : await findDisturbance(signal);
        if (disturbance) {
          connection.lose(disturbance);
          failures = 0;
        } else if (error instanceof Refusal || failures + 1 >= MAX_SEND_ATTEMPTS) {
          warn({ sending: `A message could not be sent. ${explain(error)}` });
          throw new Error(explain(error));
        }
        await pauseAfter(error, failures, signal);
      }
    }
  }

  /** What is wrong with the bot or its line, and not with the text that could not be sent. The text then waits. */
  async function findDisturbance(signal: AbortSignal): Promise<unknown> {
    const { platform } = await load();
    try {
      await platform.test?.(credentials, signal);
      return undefined;
    } catch (error) {
      signal.throwIfAborted();
      return error;
    }
  }

  return {
    describe,
    disable,
    send,
    enable: (given?: Credentials) => inTurn(() => enable(given)),
    resume: () => void (!running && store.findPlugin(id)?.is_enabled && applyRow()),
  };
}

export function explainFailure(error: unknown, credentials: Credentials): string {
  const secretValues = Object.entries(credentials).flatMap(([key, value]) =>
    /token|secret|key/.test(key) ? value : [],
  );
  // All that `fetch` says of a network fault is that it failed.
  const isUnreachable = error instanceof TypeError && error.cause !== undefined;
  const text = isUnreachable ? `The platform cannot be reached: ${rootMessage(error)}` : errorMessage(error);
  return withoutSecrets(text, secretValues);
}

function pauseAfter(error: unknown, failures: number, signal: AbortSignal): Promise<void> {
  const backOffMs = Math.min(FIRST_PAUSE_MS * 2 ** failures, LONGEST_PAUSE_MS);
  return delay(Math.max(backOffMs, error instanceof RateLimit ? error.waitMs : 0), undefined, { signal });
}
