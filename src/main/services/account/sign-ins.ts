/*
 * Holds the present sign-in in `current` and moves everything that depends on it. `begin` starts
 * the gateway and sets `current`, `attach` follows once the backend is ready and publishes the
 * workspace, and `end` takes it all down. A new sign-in runs end, begin, models, file, move and
 * attach in that order. The backend learns its folder and keys through `tenancy`, which reads
 * `current` at each call, so `move` has to come after the change.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import {
  ACCOUNTS_FOLDER,
  BOOTSTRAP_SECRET_VARIABLE,
  GATEWAY_KEY_VARIABLE,
  GATEWAY_URL_VARIABLE,
} from '../../../common/managed-account.ts';
import type { BackendState, BackendTenancy } from '../../backend/process/state.ts';
import { createToken } from '../../base/http/server.ts';
import { logFailure } from '../../base/log/failures.ts';
import { openSealedFile } from '../media-studio/sealed-file.ts';
import { type GatewayParts, type ModelGateway, startModelGateway } from '../model-gateway/gateway.ts';
import { modelSchema, tokensSchema, userSchema } from './answers.ts';
import type { AccountClient } from './client.ts';
import { CoreAccountSession } from './core-session.ts';
import { writeManagedProviders } from './providers.ts';
import { type AccountWorkspace, type AccountWorkspaces, accountFolder } from './workspace.ts';

const SESSION_FILE = 'session.enc.json';

/** With the models, so that the application also starts while the service is away. */
const storedSchema = z.object({
  origin: z.string(),
  user: userSchema,
  tokens: tokensSchema,
  models: z.array(modelSchema),
});

type Stored = z.infer<typeof storedSchema>;

export type Backend = Pick<BackendState, 'move' | 'isReady' | 'onChange'>;

/**
 * `stored` is what goes to the file, `workspace` what the rest of the application works with. Both
 * hold the models and have to be updated together.
 */
interface SignIn {
  stored: Stored;
  workspace: AccountWorkspace;
  managedModelGateway: ModelGateway;
}

interface SignInParts extends Omit<GatewayParts, 'upstream'> {
  dataPath: string;
  client: AccountClient | undefined;
  workspaces: AccountWorkspaces;
  /** The service no longer accepts the tokens of the present sign-in. */
  onExpired(): void;
}

export type SignIns = Awaited<ReturnType<typeof openSignIns>>;

/**
 * Who is signed in, and what runs for them: the gateway, and the backend on their own folder. It takes up the sign-in
 * that the last run has left. Its changes are made one after the other.
 */
export async function openSignIns({ dataPath, client, workspaces, onExpired, ...gatewayParts }: SignInParts) {
  // The core session and the backend's environment must have the same secret, so it is made once
  // for both.
  const bootstrapSecret = createToken();
  const coreAccountSession = new CoreAccountSession(bootstrapSecret);
  const file = openSealedFile(join(dataPath, ACCOUNTS_FOLDER), SESSION_FILE);
  let current: SignIn | undefined;

  async function begin({ signedIn }: AccountClient, stored: Stored): Promise<void> {
    const api = signedIn(stored.tokens, {
      async onRenewed(tokens) {
        // Kept even before `current` is set, so that the first write of the file already has the
        // renewed tokens.
        stored.tokens = tokens;
        // A renewal that arrives after `end` must not bring the deleted session file back.
        if (current?.stored === stored)
          await file.write(stored).catch(logFailure('[Orvel] Failed to keep the session:'));
      },
      onExpired: () => current?.stored === stored && onExpired(),
    });
    const managedModelGateway = await startModelGateway({ ...gatewayParts, upstream: api });
    const { origin, user, models } = stored;
    const root = accountFolder(dataPath, { origin, subject: user.id });
    const workspace = { subject: user.id, root, gateway: managedModelGateway.access, models, api };
    // Set last, so a gateway that does not start leaves nobody signed in.
    current = { stored, workspace, managedModelGateway };
  }

  /** Once the backend runs on the account's folder. */
  async function attach(backend: Backend): Promise<void> {
    // Without a sign-in there is nothing to open, and the backend stays on the folder for no
    // account.
    if (!current) return;
    await whenReady(backend);
    await coreAccountSession.open(current.stored.user);
    await writeManagedProviders(current.workspace);
    // Comes last, as this is what tells others to start; by then the session is open and the
    // providers are written.
    workspaces.set(current.workspace);
  }

  async function end(): Promise<void> {
    const ended = current;
    if (!ended) return;
    // The file goes first: should a later step fail, the next start does not take the sign-in up
    // again. `force` allows for a file that was never written.
    await rm(join(dataPath, ACCOUNTS_FOLDER, SESSION_FILE), { force: true });
    current = undefined;
    coreAccountSession.clear();
    workspaces.set(undefined);
    // The gateway closes before the sign-out, while the API it works through still has its tokens.
    await ended.managedModelGateway.close();
    // The sign-in is over on this side whether or not the service hears of it.
    await ended.workspace.api.signOut().catch(logFailure('[Orvel] The account service did not take the sign-out:'));
  }

  // A file that cannot be read or has another shape gives undefined, and the application starts
  // signed out.
  const left = storedSchema.safeParse(await file.read().catch(logFailure('[Orvel] Failed to read the session:'))).data;
  // Tokens go only to the service that has issued them.
  if (client && left?.origin === client.origin) await begin(client, left);

  const tenancy: BackendTenancy = {
    getPlace: () => ({
      dataDir: current?.workspace.root ?? accountFolder(dataPath),
      env: {
        [BOOTSTRAP_SECRET_VARIABLE]: bootstrapSecret,
        [GATEWAY_URL_VARIABLE]: current?.workspace.gateway.baseURL,
        [GATEWAY_KEY_VARIABLE]: current?.workspace.gateway.apiKey,
      },
    }),
    getHeaders: () => coreAccountSession.headers(),
  };

  return {
    tenancy,
    coreAccountSession,
    attach,
    getUser: () => current?.stored.user,
    getApi: () => current?.workspace.api,
    closeGateway: async () => current?.managedModelGateway.close(),

    async signIn(backend: Backend, via: AccountClient, proof: Parameters<AccountClient['signIn']>[0]): Promise<void> {
      // The proof is checked before `end`, so a refused sign-in leaves the present one as it was.
      const { user, ...tokens } = await via.signIn(proof);
      await end();
      try {
        // The models start empty and are filled by `refreshModels`, before the file is written and
        // the providers are made.
        await begin(via, { origin: via.origin, user, tokens, models: [] });
        await refreshModels();
        await file.write(current?.stored);
        await backend.move();
        await attach(backend);
      } catch (error) {
        // Undoes whatever was reached and moves the backend back to the folder for no account. The
        // former sign-in does not return, since it ended above.
        await end();
        await backend.move();
        throw error;
      }
    },

    async signOut(backend: Backend): Promise<void> {
      if (!current) return;
      await end();
      await backend.move();
    },

    async followModels(): Promise<void> {
      const changed = await refreshModels();
      // With the same models neither the providers nor the file are written, which keeps frequent
      // calls cheap.
      if (!changed) return;
      await writeManagedProviders(changed.workspace);
      await file.write(changed.stored);
    },
  };

  /** Gives the sign-in when its models are not the same as before. */
  async function refreshModels(): Promise<SignIn | undefined> {
    // Held across the request, so the models go to the sign-in they were asked for even if
    // `current` changes meanwhile.
    const signIn = current;
    const models = await signIn?.workspace.api.listModels();
    // The comparison is deep and heeds order: the same models in another order count as a change.
    if (!signIn || !models || isDeepStrictEqual(models, signIn.stored.models)) return undefined;
    signIn.stored.models = models;
    signIn.workspace.models = models;
    return signIn;
  }
}

/** A start that has failed may still be recovered by the person. */
async function whenReady(backend: Backend): Promise<void> {
  // A change need not mean ready, so each one leads to another look. Nothing is awaited between
  // the check and `onChange`, so no change slips through.
  while (!backend.isReady()) {
    const changed = Promise.withResolvers<void>();
    await changed.promise.finally(backend.onChange(changed.resolve));
  }
}
