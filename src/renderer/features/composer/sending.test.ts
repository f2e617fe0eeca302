import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import { classifyConversationBusyError } from '../../state/failures/read.ts';
import { formatCreditAdmissionMessage } from './credit-admission.ts';
import { removeSentText } from './drafts.ts';
import { buildMessage } from './send-box/message-text.ts';
import { type Recall, stepPromptHistory } from './send-box/prompt-history.ts';
import { parseSideQuestion } from './side-question.ts';

test('only a conflict that passes by itself counts as busy', () => {
  for (const [status, error, kind] of [
    [409, 'Conversation is ALREADY RUNNING', 'active_turn'],
    [409, 'The runtime is shutting down', 'runtime_unavailable'],
    [409, 'Revision mismatch', undefined],
    [500, 'already running', undefined],
  ] as const) {
    const failure = new BackendHttpError({ method: 'POST', path: '/', status, body: { code: 'CONFLICT', error } });
    assert.equal(classifyConversationBusyError(failure)?.kind, kind, error);
  }
});

test('a refused admission names the credits that are needed and left', () => {
  const short = {
    canStart: false,
    reason: 'INSUFFICIENT_FOR_ESTIMATE',
    walletQuota: -250,
    minStartQuota: 1000,
    estimatedQuota: 1250,
  };
  assert.equal(formatCreditAdmissionMessage(short, 'ja-JP'), 'This call needs about 2.5 credits; 0 are available.');
  assert.match(formatCreditAdmissionMessage({ canStart: false, reason: 'NEW' }, 'zh-TW'), /^暂时无法/);
});

test('a side question is "/btw" as a word of its own', () => {
  const texts = ['/BTW  what next?', '  /btw ', '/btw\nsecond\nthird', '/btwx', 'so /btw no'];
  assert.deepEqual(texts.map(parseSideQuestion), ['what next?', '', 'second\nthird', undefined, undefined]);
});

test('a quote goes ahead of the text, line by line', () => {
  assert.equal(buildMessage('Why?', 'one\n\ntwo'), '> one\n> \n> two\n\nWhy?');
});

test('what was typed or changed while a message was on its way is kept', () => {
  const left = ['hello', 'hello and more', 'help'].map((current) => removeSentText(current, 'hello'));
  assert.deepEqual(left, ['', 'and more', 'help']);
});

test('the arrow keys leaf through earlier prompts and come back to what was typed', () => {
  for (const [keys, expected] of [
    ['ArrowUp ArrowUp ArrowUp', 'older'],
    ['ArrowUp ArrowUp ArrowDown', 'newer'],
    ['ArrowUp ArrowDown', 'typed'],
    ['ArrowUp ArrowUp Escape', 'typed'],
  ] as const) {
    let recall: Recall<string> | undefined = { prompts: ['newer', 'older'], index: -1, saved: 'typed' };
    let shown: string | undefined;
    for (const key of keys.split(' ')) ({ recall, shown } = (recall && stepPromptHistory(key, recall)) ?? {});
    assert.equal(shown, expected, keys);
  }
});
