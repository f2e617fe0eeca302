/*
 * Tests which plan the bar shows and how a stored plan is merged into the rows at hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { Rows } from '../../../state/messages/message-store.ts';
import { getLatestPlanMessage, getRunningPlanEntries, withRecoveredPlan } from './latest-plan.ts';

/**
 * The msg_id comes from the time alone, so two plans made at the same time count as copies of one
 * plan although their ids differ.
 */
function plan(step: string, created_at: number, turn_id?: string): ChatMessage<'plan'> {
  const content = { entries: [{ content: step, status: 'pending' as const }], turn_id };
  return { id: step, msg_id: `plan-${created_at}`, conversation_id: 'c', type: 'plan', created_at, content };
}

/**
 * Chains the two functions as the bar does, with 'now' as the active turn. Undefined means that
 * there is nothing to show.
 */
function shown(rows: Rows, isProcessing = true): string | undefined {
  return getRunningPlanEntries(getLatestPlanMessage(rows), { isProcessing, activeTurnId: 'now' })[0]?.content;
}

test('the bar shows the newest plan, and only while its own turn runs', () => {
  // Two plans share the time 2. The first of them wins, because a later row must be strictly newer
  // to replace it.
  assert.equal(shown([plan('later', 2, 'now'), plan('tie', 2, 'now'), plan('earlier', 1, 'now')]), 'later');
  assert.equal(shown([plan('of any turn', 1)]), 'of any turn');
  assert.equal(shown([plan('old', 1, 'before')]), undefined);
  assert.equal(shown([plan('over', 1, 'now')], false), undefined);
});

test('a recovered plan replaces an outdated copy, but not one that was streamed meanwhile', () => {
  const rows = [plan('held', 1)];
  assert.equal(shown(withRecoveredPlan(rows, plan('stored', 1), rows)), 'stored');
  // The held plan is not among the earlier rows, so it came in meanwhile. The strict comparison
  // also checks that the very same array comes back.
  assert.equal(withRecoveredPlan(rows, plan('stored', 1), []), rows);
});

test('a recovered plan does not come between the growing reply and its next piece', () => {
  const reply: ChatMessage = { id: 'r', conversation_id: 'c', type: 'text', created_at: 5, content: { content: '' } };
  // No row is as old as the plan, so it goes to the front and the reply stays last.
  assert.equal(withRecoveredPlan([reply], plan('stored', 1), []).at(-1), reply);
});
