import { LOGIN_PATH, REFUSED_LINK_PARAMETER } from '../../base/navigation/navigation.ts';

const QR_LOGIN_PATH = '/qr-login';

/**
 * The front server answers every address with this page, whose routes live in the fragment. This turns such an address
 * into a route, and redeems the link of a QR code: here and not on the server, so that a link preview cannot use it up.
 */
export async function settleBrowserAddress(): Promise<void> {
  const { pathname, search, hash } = location;
  if (pathname === '/' || pathname === '/index.html') return;
  if (pathname !== QR_LOGIN_PATH) return history.replaceState(null, '', `/${hash || `#${pathname}${search}`}`);

  const refusal = await redeem(new URLSearchParams(search).get('token'));
  history.replaceState(null, '', refusal ? `/#${LOGIN_PATH}?${REFUSED_LINK_PARAMETER}=${refusal}` : '/');
}

async function redeem(token: string | null): Promise<'spent' | 'failed' | undefined> {
  try {
    const headers = { 'Content-Type': 'application/json' };
    const body = JSON.stringify({ token });
    const { ok, status } = await fetch('/api/auth/qr-login', { method: 'POST', headers, body });
    if (ok) return undefined;
    return status === 401 ? 'spent' : 'failed';
  } catch (error) {
    console.error('QR login request failed:', error);
    return 'failed';
  }
}
