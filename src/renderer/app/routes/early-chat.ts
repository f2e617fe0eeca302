const SIGNS = ['pointermove', 'pointerdown', 'keydown'];

/** Most of what people do first ends in a chat, so the code of its page is fetched when somebody stirs. */
export function fetchChatPageEarly(): void {
  const stirred = new AbortController();
  function fetchPage(): void {
    stirred.abort();
    // The route asks again, and shows what fails.
    import('../../pages/conversation/ConversationPage.tsx').catch(() => {});
  }
  for (const sign of SIGNS) addEventListener(sign, fetchPage, { signal: stirred.signal, passive: true });
}
