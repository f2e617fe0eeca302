import { randomUUID } from 'node:crypto';

/** The folder of a conversation for which the user chose none. */
export const nameTemporaryWorkspace = () => `temp-${randomUUID()}`;

/** Such a name says nothing to people. */
export const isTemporaryWorkspaceName = (name: string) => /^temp-[\da-f-]{36}$/.test(name);
