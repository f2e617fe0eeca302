/*
 * Gives the signed-in account its media studio, with a policy that sends the work through the
 * account's gateway and prices it with the account's API. An opened workspace starts the studio
 * only if jobs were left over, else its first use does; a closed one disposes of it. Work that
 * spans a wait keeps the workspace it began with and asserts that it is still current.
 */
import { join } from 'node:path';
import { QUOTA_PER_CREDIT } from '../../../common/api/account.ts';
import { getMediaPreset } from '../../../common/media-presets.ts';
import type { MediaRequest, PromptRequest } from '../../../common/records/media.ts';
import { onFirstUse } from '../../base/launch/on-first-use.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { KeyedProfile } from '../media-studio/profiles.ts';
import type { MediaStudio, StudioPolicy } from '../media-studio/studio.ts';
import type { AccountWorkspace, AccountWorkspaces } from './workspace.ts';

export const STUDIO_FOLDER = 'media-studio';

/** The studio of whoever is signed in. It is made at its first use, and goes with the sign-in. */
export function createManagedStudio(workspaces: AccountWorkspaces, onBalanceChanged: () => void) {
  // At most one is held at a time; `stop` clears it, so the next use makes one for the workspace
  // of that moment.
  let studio: ReturnType<typeof onFirstUse<MediaStudio>> | undefined;

  async function getStudio(): Promise<MediaStudio> {
    const workspace = workspaces.currentAccountWorkspace();
    // Callers that come while the studio is being made share the same one.
    studio ??= onFirstUse(async () => {
      const { createMediaStudio } = await import('../media-studio/studio.ts');
      const policy = createManagedStudioPolicy(workspaces, workspace, onBalanceChanged);
      const made = await createMediaStudio(join(workspace.root, STUDIO_FOLDER), policy);
      // Leftover jobs are taken up before anyone gets the studio.
      await made.fetchLeftJobs();
      return made;
    });
    return studio.get();
  }

  async function stop(): Promise<void> {
    const stopping = studio;
    // Forgotten before the wait, so a call in the meantime gets a new studio and not the one being
    // disposed of.
    studio = undefined;
    await (await stopping?.peek())?.dispose();
  }

  async function optimize(request: PromptRequest) {
    const workspace = workspaces.currentAccountWorkspace();
    const { optimizeWithSkills } = await import('../media-studio/optimize.ts');
    const answer = await optimizeWithSkills(request, (provider) => {
      // Checked right before the key is handed out, as choosing the provider may come after a
      // sign-out.
      workspaces.assertCurrent(workspace);
      return { ...provider, base_url: workspace.gateway.baseURL, api_key: workspace.gateway.apiKey };
    });
    workspaces.assertCurrent(workspace);
    // The answer names the model by id; people see its name, or the id when the list no longer has
    // it.
    return { ...answer, model: workspace.models.find(({ id }) => id === answer.model)?.name ?? answer.model };
  }

  async function fetchLeftJobs(): Promise<void> {
    const { hasLeftJobs } = await import('../media-studio/jobs.ts');
    // The folder is looked at first, so an account without leftover jobs does not load the studio
    // at sign-in.
    if (await hasLeftJobs(join(workspaces.currentAccountWorkspace().root, STUDIO_FOLDER))) await getStudio();
  }

  workspaces.onAccountWorkspaceOpened(
    () => void fetchLeftJobs().catch(logFailure('[Orvel] Failed to open the studio:')),
  );
  workspaces.onAccountWorkspaceClosed(() => void stop().catch(logFailure('[Orvel] Failed to close the studio:')));
  return { getStudio, optimize, stop, checkSession: () => void workspaces.currentAccountWorkspace() };
}

function createManagedStudioPolicy(
  workspaces: AccountWorkspaces,
  workspace: AccountWorkspace,
  onOrderAnswered: () => void,
): StudioPolicy {
  const { api, gateway } = workspace;

  async function quote(
    { count = 1, resolution, duration }: MediaRequest,
    { kind, model, durationRange }: KeyedProfile,
  ) {
    // A video is one piece whatever count was asked for. With a range from 5 to 10 and no duration
    // given, it is quoted as count 1 and duration 5; a request of another kind without a count is
    // quoted as count 1.
    const amount = kind === 'video' ? { count: 1, duration: duration ?? durationRange[0] } : { count };
    const { quota, affordable } = await api.quoteMedia({ model, resolution, ...amount });
    // The credits are not rounded, so a small order can cost a fraction of one.
    return { ...amount, credits: quota / QUOTA_PER_CREDIT, affordable };
  }

  return {
    checkSession: () => workspaces.assertCurrent(workspace),
    listProfiles: async () =>
      workspace.models.flatMap(({ id, name, kind }): KeyedProfile[] => {
        // Text models are left to the backend's providers and give no profile.
        if (kind === 'text') return [];
        const access = { baseUrl: gateway.baseURL, apiKey: gateway.apiKey };
        const platform = 'compatible';
        // The preset is spread first, so the account's own address, key, id and name win over its
        // values.
        return [{ ...getMediaPreset(kind, platform), ...access, id, name, kind, platform, model: id, enabled: true }];
      }),
    quote,
    findService: api.findModelService,
    async admit(request, profile) {
      // Quoted anew for the order, so neither the price nor the balance is taken from an earlier
      // quote. The credits returned are those of this quote.
      const { credits, affordable } = await quote(request, profile);
      if (!affordable) throw new Error('orvel_credits_insufficient');
      return credits;
    },
    onOrderAnswered,
  };
}
