/*
 * Maps HTTP requests to the `AuthService` and turns its tickets into cookies. `authRoutes` serves
 * the browsers: a login by password or QR token ends in `signIn`, later calls pass through
 * `renew`, and a logout clears the cookies. `administratorRoutes` gives the desktop control over
 * the password, the name, QR tokens and broadcasts. The service decides what is valid; the code
 * here shapes requests and answers.
 */
import type { IncomingHttpHeaders } from 'node:http';
import { z } from 'zod';
import type { BridgeEvent } from '../../../common/bridge/protocol.ts';
import { ApiError } from '../../base/errors.ts';
import { RawAnswer, type Route, type RouteContext, route, sendJson } from '../../base/http/route.ts';
import { CLEARED_COOKIES, formatKnownCookie, formatSessionCookies } from './cookie.ts';
import type { AuthService } from './service.ts';
import type { Ticket } from './sessions.ts';

const loginBody = z.object({ username: z.string(), password: z.string(), remember: z.boolean().default(false) });
const qrBody = z.object({ token: z.string() });
const passwordBody = z.object({ new_password: z.string() });
const usernameBody = z.object({ new_username: z.string() });
const eventBody = z.object({ name: z.string(), data: z.unknown().optional() });

export function authRoutes(auth: AuthService): Route[] {
  function signIn(ticket: Ticket, headers: IncomingHttpHeaders): RawAnswer {
    // Undefined for a browser that already has a valid mark, which then keeps it and gets session
    // cookies only.
    const mark = auth.introduceBrowser(headers);
    const cookies = formatSessionCookies(ticket, headers);
    return unwrapped(
      { success: true, user: auth.getUser() },
      mark ? [...cookies, formatKnownCookie(mark, headers)] : cookies,
    );
  }
  // Sent again, a remembered cookie lasts as long as its session.
  function renew({ request: { headers } }: RouteContext): RawAnswer {
    // May be undefined. Then no cookie is set, and `origin` drops out of the JSON, as it does when
    // it is null.
    const session = auth.findSession(headers);
    // A page of another origin gets the cookie along, but could change nothing with it.
    const answer = { success: true, user: auth.getUser(), origin: session?.origin ?? undefined };
    return unwrapped(answer, session && formatSessionCookies(session, headers));
  }

  return [
    route('GET', '/api/auth/status', { access: 'public' }, () =>
      unwrapped({ success: true, remote: false, needs_setup: auth.needsSetup() }),
    ),
    route('GET', '/api/auth/user', {}, renew),
    route('POST', '/api/auth/refresh', {}, renew),
    route('GET', '/api/system/current-user', {}, auth.getUser),

    route('POST', '/login', { access: 'public', body: loginBody }, async ({ body, request: { headers } }) => {
      // Checked before the service is asked, so a form posted by another site never reaches the
      // login.
      assertIsJson(headers);
      return signIn(await auth.logIn(body, headers), headers);
    }),
    route('POST', '/api/auth/qr-login', { access: 'public', body: qrBody }, ({ body, request: { headers } }) => {
      assertIsJson(headers);
      // From here on a QR login is like one by password, with the same cookies and the same mark.
      // The ticket decides how long they last.
      return signIn(auth.redeemQrToken(body.token, headers), headers);
    }),
    route('POST', '/logout', {}, ({ request }) => {
      auth.logOut(request.headers);
      // Clears the secure and the bare name alike, since the browser may hold either or both.
      return unwrapped({ success: true }, CLEARED_COOKIES);
    }),
    // Typed into the address bar.
    ...['/login', '/logout'].map((path) =>
      route(
        'GET',
        path,
        { access: 'public' },
        () => new RawAnswer((response) => void response.writeHead(302, { location: '/#/login' }).end()),
      ),
    ),
  ];
}

/** How the desktop manages the login of browsers. */
export function administratorRoutes(auth: AuthService, tellBrowsers: (event: BridgeEvent) => void): Route[] {
  // Every route below carries this, so a signed-in browser cannot change the password or the name.
  const access = 'desktop';
  return [
    route('GET', '/api/webui/administrator', { access }, auth.getAdministrator),
    route('POST', '/api/webui/reset-password', { access }, async () => ({ new_password: await auth.resetPassword() })),
    route('POST', '/api/webui/change-password', { access, body: passwordBody }, ({ body }) =>
      auth.changePassword(body.new_password),
    ),
    route('POST', '/api/webui/change-username', { access, body: usernameBody }, ({ body }) => ({
      username: auth.changeUsername(body.new_username),
    })),
    route('POST', '/api/webui/generate-qr-token', { access }, auth.createQrToken),
    route('POST', '/api/webui/broadcast', { access, body: eventBody }, ({ body }) => tellBrowsers(body)),
  ];
}

/** A page of another site cannot send this type without asking first, and we never agree. */
function assertIsJson(headers: IncomingHttpHeaders): void {
  // Compares only the beginning, so 'application/json; charset=utf-8' passes. A missing header is
  // refused like a wrong one.
  if (!headers['content-type']?.startsWith('application/json')) throw new ApiError('FORBIDDEN', 'Send this as JSON');
}

// The login state reads these answers itself, at the top level.
function unwrapped(value: unknown, cookies: string[] = []): RawAnswer {
  // The cookies must be set before `sendJson`, as headers cannot change once they are sent. An
  // empty list sends no cookie header.
  return new RawAnswer((response) => {
    response.setHeader('set-cookie', cookies);
    sendJson(response, 200, value);
  });
}
