import { randomInt, randomUUID } from 'node:crypto';
import type { ApiPairingRequest } from '../../../common/api/channel-mappers.ts';
import { ApiError } from '../../base/errors.ts';
import type { PlatformId } from './catalogue.ts';
import type { ChannelContext } from './parts.ts';
import type { IncomingMessage, ReplyAddress } from './platform.ts';
import type { PairingRow } from './store.ts';

// Without the characters that look alike.
const CODE_CHARACTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const CODE_LENGTH = 8;
const CODE_LIFE_MS = 10 * 60_000;
/** Anybody can write to a public bot. */
const MAX_CODES_PER_PLATFORM = 20;
const MAX_TIMES_TOLD = 5;
const MAX_NAME_LENGTH = 100;

/** How a stranger becomes somebody who is served. */
export function createPairing(
  { broadcast, secrets, store }: Pick<ChannelContext, 'broadcast' | 'secrets' | 'store'>,
  notify: (platform: PlatformId, address: ReplyAddress, text: string) => void,
) {
  /** By code. A stranger who floods the bot must not use up its rate limit. */
  const timesTold = new Map<string, number>();

  function request(platform: PlatformId, message: IncomingMessage): void {
    const pending = store.listPairings(Date.now());
    for (const code of timesTold.keys()) if (!pending.some((row) => row.code === code)) timesTold.delete(code);
    const rivals = pending.filter(({ platform_type }) => platform_type === platform);
    const known = rivals.find(({ platform_user_id }) => platform_user_id === message.userId);
    if (!known && rivals.length >= MAX_CODES_PER_PLATFORM) return;
    const { code } = known ?? issue(platform, message);
    const times = (timesTold.get(code) ?? 0) + 1;
    timesTold.set(code, times);
    if (times > MAX_TIMES_TOLD) return;
    notify(
      platform,
      message.address,
      `Your pairing code is ${code}. Ask the owner of this bot to approve it in Orvel Rure.`,
    );
  }

  function issue(platform: PlatformId, { userId, userName = '', address }: IncomingMessage): PairingRow {
    const requested_at = Date.now();
    const row = {
      code: Array.from({ length: CODE_LENGTH }, () => CODE_CHARACTERS[randomInt(CODE_CHARACTERS.length)]).join(''),
      platform_type: platform,
      platform_user_id: userId,
      display_name: userName.slice(0, MAX_NAME_LENGTH),
      requested_at,
      expires_at: requested_at + CODE_LIFE_MS,
      sealed_address: secrets.seal(JSON.stringify(address)),
    };
    store.addPairing(row);
    broadcast('channel.pairing-requested', toRecord(row));
    return row;
  }

  function take(code: string): PairingRow {
    const row = store.listPairings(Date.now()).find((pending) => pending.code === code);
    if (!row) throw new ApiError('NOT_FOUND', 'This pairing code is unknown, used or expired');
    store.removePairing(code);
    return row;
  }

  function tell({ platform_type, sealed_address }: PairingRow, text: string): void {
    notify(platform_type, JSON.parse(secrets.open(sealed_address)), text);
  }

  function approve(code: string): void {
    const row = take(code);
    const { platform_type, platform_user_id, display_name } = row;
    const user = { id: randomUUID(), platform_type, platform_user_id, display_name, authorized_at: Date.now() };
    store.addUser(user);
    broadcast('channel.user-authorized', user);
    tell(row, 'You are approved. Send a message to begin, and "stop" to end what it has set going.');
  }

  return {
    request,
    approve,
    reject: (code: string) => tell(take(code), 'Your pairing request was rejected.'),
    list: () => store.listPairings(Date.now()).map(toRecord),
  };
}

function toRecord({ sealed_address: _address, ...record }: PairingRow): ApiPairingRequest {
  return record;
}
