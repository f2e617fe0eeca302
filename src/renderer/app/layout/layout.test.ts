import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { cycleConversation, isLetterKey } from '../../base/keyboard/shortcuts.ts';
import { computeWorkspaceLayout } from '../../base/viewport/widths.ts';
import { resolveDeepLink } from './host-commands.ts';

silenceConsole();

test('a deep link opens only a conversation or a team', () => {
  const open = (route: unknown) => resolveDeepLink({ action: 'navigate', params: { route } });
  assert.equal(open('/team/t1'), '/team/t1');
  for (const route of ['/settings', '/conversation/a/b', '/conversation/..', '/team/..\\settings', ['/team/t1'], '']) {
    assert.equal(open(route), undefined);
  }
});

test('a letter typed with Control and Alt, as "Ł" on a Polish keyboard, is no shortcut', () => {
  assert.equal(isLetterKey({ keyCode: 76, altKey: false }, 'l'), true);
  assert.equal(isLetterKey({ keyCode: 76, altKey: true }, 'l'), false);
});

test('the walk through conversations wraps, and needs a place to start', () => {
  const ids = ['a', 'b', 'c'];
  assert.deepEqual(
    [cycleConversation(ids, 'a', -1), cycleConversation(ids, 'c', 1), cycleConversation(ids, 'x', 1)],
    ['c', 'a', undefined],
  );
});

for (const [containerWidth, isPreviewOpen, expected] of [
  [1400, true, [300, 33, 69, 60]],
  [1400, false, [300, 25, 80, 100]],
  [800, true, [220, 62, 62, 60]],
] as const) {
  test(`${containerWidth} px are shared with the preview ${isPreviewOpen ? 'open' : 'closed'}`, () => {
    const layout = computeWorkspaceLayout({
      containerWidth,
      isPreviewOpen,
      workspaceWidthPx: 300,
      chatSplitRatio: 60,
      workspaceEnabled: true,
      isDesktop: true,
      isMobile: false,
      rightSiderCollapsed: false,
    });
    const { workspaceWidthPx, dynamicChatMinRatio, dynamicChatMaxRatio, chatFlex } = layout;
    assert.deepEqual([workspaceWidthPx, dynamicChatMinRatio, dynamicChatMaxRatio, chatFlex].map(Math.round), expected);
  });
}
