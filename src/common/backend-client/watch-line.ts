/** The backend pings each browser every 30 seconds. */
const SILENCE_MS = 75_000;
const CHECK_MS = 15_000;
/** Without its VPN, say, a handshake gets neither answer nor refusal, and would wait for minutes. */
const HANDSHAKE_MS = 20_000;

/**
 * While a computer sleeps or a phone changes its network, a line can end without a word: its socket would stay "open"
 * for ever. Calls back once when the pings have stayed away, also right after a long sleep.
 */
export function watchLine(socket: WebSocket, onLost: () => void): void {
  let heardAtMs = Date.now();
  let timer = setTimeout(() => socket.close(), HANDSHAKE_MS);

  function check(): void {
    if (Date.now() - heardAtMs > SILENCE_MS) onLost();
    else timer = setTimeout(check, CHECK_MS);
  }

  socket.addEventListener('open', () => {
    clearTimeout(timer);
    heardAtMs = Date.now();
    check();
  });
  socket.addEventListener('message', () => {
    heardAtMs = Date.now();
  });
  socket.addEventListener('close', () => clearTimeout(timer));
}
