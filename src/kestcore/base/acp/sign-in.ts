import { z } from 'zod';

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
