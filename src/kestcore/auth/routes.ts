import { RawAnswer, type Route, route, sendJson } from '../http/route.ts';
import type { UserStore } from './store.ts';

export function authRoutes(users: UserStore): Route[] {
  function getUser() {
    const { id, username } = users.getOwner();
    return { id, username };
  }

  return [
    route('GET', '/api/auth/status', { access: 'public' }, () =>
      unwrapped({ success: true, remote: false, needs_setup: users.getOwner().password_hash === null }),
    ),
    route('GET', '/api/auth/user', {}, () => unwrapped({ success: true, user: getUser() })),
    route('GET', '/api/system/current-user', {}, getUser),
  ];
}

// The login state reads these answers itself, at the top level.
function unwrapped(value: unknown): RawAnswer {
  return new RawAnswer((response) => sendJson(response, 200, value));
}
