import { hash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { ACCOUNTS_FOLDER, type GatewayAccess } from '../../../common/managed-account.ts';
import type { AccountModel } from './answers.ts';
import type { AccountApi } from './client.ts';

const SESSION_REQUIRED = 'Orvel account session required';

export interface AccountWorkspace {
  subject: string;
  /** The account's own data folder. */
  root: string;
  gateway: GatewayAccess;
  models: AccountModel[];
  api: AccountApi;
}

export type AccountWorkspaces = ReturnType<typeof createAccountWorkspaces>;

/** Two services may give the same id to different people. */
export function accountFolder(dataPath: string, account?: { origin: string; subject: string }): string {
  const name = account ? hash('sha256', `${account.origin}\n${account.subject}`).slice(0, 24) : 'signed-out';
  return join(dataPath, ACCOUNTS_FOLDER, name);
}

/** The workspace of whoever is signed in, from when the backend serves it. Each sign-in makes a new one. */
export function createAccountWorkspaces() {
  const events = new EventEmitter<{ opened: []; closed: [] }>();
  let current: AccountWorkspace | undefined;

  function onAccountWorkspaceOpened(listener: () => void): () => void {
    events.on('opened', listener);
    return () => void events.off('opened', listener);
  }

  function onAccountWorkspaceClosed(listener: () => void): () => void {
    events.on('closed', listener);
    return () => void events.off('closed', listener);
  }

  function currentAccountWorkspace(): AccountWorkspace {
    if (!current) throw new Error(SESSION_REQUIRED);
    return current;
  }

  return {
    currentAccountWorkspace,
    /** For after an `await`: what was begun for one sign-in must not be finished for the next. */
    assertCurrent(workspace: AccountWorkspace): void {
      if (workspace !== current) throw new Error(SESSION_REQUIRED);
    },
    onAccountWorkspaceOpened,
    onAccountWorkspaceClosed,
    set(workspace: AccountWorkspace | undefined): void {
      current = workspace;
      events.emit(workspace ? 'opened' : 'closed');
    },
  };
}
