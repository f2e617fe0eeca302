import { RawAnswer, type Route, route, sendJson } from '../../base/http/route.ts';
import type { AuthService } from './service.ts';

export function authRoutes(auth: AuthService): Route[] {
  return [
    route('GET', '/api/auth/status', { access: 'public' }, () =>
      unwrapped({ success: true, remote: false, needs_setup: auth.needsSetup() }),
    ),
    route('GET', '/api/auth/user', {}, () => unwrapped({ success: true, user: auth.getUser() })),
    route('GET', '/api/system/current-user', {}, auth.getUser),
  ];
}

// The login state reads these answers itself, at the top level.
function unwrapped(value: unknown): RawAnswer {
  return new RawAnswer((response) => sendJson(response, 200, value));
}
