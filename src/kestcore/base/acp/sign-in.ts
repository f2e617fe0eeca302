import { z } from 'zod';
import type { AgentConnection } from './connection.ts';
import { describeFailure, isAgentRefusal, needsSignIn } from './failure.ts';

/** An extension of the protocol, by which an agent that opens sessions for anybody tells whether it is signed in. */
export const SIGN_IN_METHOD = '_auth/status_update';
export const signInUpdateSchema = z.object({ authStatus: z.object({ kind: z.string() }) });

export const SIGNED_OUT = { code: 'USER_AGENT_AUTH_REQUIRED', message: 'The agent is not signed in' };

type Listener = (isSignedIn: boolean) => void;

export type SignIn = ReturnType<typeof createSignIn>;

export function createSignIn() {
  const listeners = new Set<Listener>();
  let isSignedIn: boolean | undefined;

  return {
    hear({ authStatus }: z.infer<typeof signInUpdateSchema>): void {
      isSignedIn = authStatus.kind !== 'none';
      for (const listener of listeners) listener(isSignedIn);
    },

    /** Tells what the agent has said so far, if anything, and each change. Returns the function that ends this. */
    watch(listener: Listener): () => void {
      listeners.add(listener);
      if (isSignedIn !== undefined) listener(isSignedIn);
      return () => void listeners.delete(listener);
    },
  };
}

/**
 * Opens a session. Some agents take the key among their variables only when they are told to sign in with it. That is
 * done for none that is signed in, as it takes the place of the account that the user has in a terminal.
 */
export async function openSignedIn<Session>(
  { agent, handshake, keys }: AgentConnection,
  open: () => Promise<Session>,
): Promise<Session> {
  try {
    return await open();
  } catch (error) {
    const method = handshake.authMethods?.find(({ id }) => keys.some((key) => key.endsWith(id)));
    if (!method || !isAgentRefusal(error) || !needsSignIn(describeFailure(error))) throw error;
    await agent.request('authenticate', { methodId: method.id });
    return open();
  }
}
