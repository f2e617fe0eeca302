/*
 * Checks how a redeemer settles a code that the service took without its answer arriving. A
 * wrapper around the real client redeems first and then throws, as a broken connection would.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CREDIT_CODE, PASSWORD, startAccountService } from '../../../../test/support/account-service.ts';
import { createAccountClient, ServiceError } from './client.ts';
import { createRedeemer } from './redeem.ts';

test('a code whose answer was lost counts as redeemed, and a wrong one does not', async () => {
  using service = await startAccountService();
  service.add('ada');
  const client = createAccountClient(service.origin);
  const tokens = await client.signIn({ username: 'ada', password: PASSWORD });
  const account = client.signedIn(tokens, { onRenewed: async () => {}, onExpired() {} });
  let isAway = false;
  const redeem = createRedeemer();
  // The same object is passed to each call, since the redeemer remembers an unanswered code
  // together with the `api` it was tried on.
  const api = {
    async redeem(code: string) {
      await account.redeem(code);
      isAway = true;
      throw new ServiceError();
    },
    listRedemptions: () => (isAway ? Promise.reject(new ServiceError()) : account.listRedemptions()),
  };

  await assert.rejects(redeem(api, 'x'.repeat(32)), { code: 'invalid_code' });
  // The list cannot be read either, so the outcome stays open and the redeemer keeps the code with
  // the former ids.
  await assert.rejects(redeem(api, CREDIT_CODE), { status: undefined });
  isAway = false;
  // The service now refuses the code, but the list holds an id that was not there before, which
  // makes this a success.
  await redeem(api, CREDIT_CODE);
  // Nothing is remembered any more, so the same refusal now counts.
  await assert.rejects(redeem(api, CREDIT_CODE), { code: 'invalid_code' });
});
