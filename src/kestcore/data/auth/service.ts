import type { Database } from '../../base/database/database.ts';
import { createUserStore } from './store.ts';

export type AuthService = ReturnType<typeof createAuthService>;

export function createAuthService(database: Database) {
  const users = createUserStore(database);
  return {
    getUser() {
      const { id, username } = users.getOwner();
      return { id, username };
    },
    needsSetup: () => users.getOwner().password_hash === null,
  };
}
