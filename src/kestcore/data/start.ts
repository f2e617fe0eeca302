/*
 * Builds the services over `base` one after another, collects their HTTP routes in one array and
 * returns both together with the session lookup for sign-ins. The order of the paragraphs is the
 * order of dependence: a service is handed to the constructors below it, so moving one up breaks
 * those that take it directly. Changes reach the windows through `broadcast`, mostly as callbacks
 * with an empty payload. Topics are added to `base` and load their modules only when a peer opens
 * one.
 */
import { type AgentLaunch, probeAgent } from '../base/acp/service.ts';
import type { Route } from '../base/http/route.ts';
import type { BaseServices } from '../base/start.ts';
import { createConnectionTester } from './agents/connection-tester.ts';
import { findCommand } from './agents/find-command.ts';
import { agentRoutes } from './agents/routes.ts';
import { createAgentService } from './agents/service.ts';
import { artifactRoutes } from './artifacts/routes.ts';
import { createArtifactService } from './artifacts/service.ts';
import { assetRoutes } from './assets/routes.ts';
import { assistantRoutes } from './assistants/routes.ts';
import { createAssistantService } from './assistants/service.ts';
import { administratorRoutes, authRoutes } from './auth/routes.ts';
import { createAuthService } from './auth/service.ts';
import { createComponentService } from './components/service.ts';
import { conversationRoutes } from './conversations/routes.ts';
import { createConversationService } from './conversations/service.ts';
import { fileRoutes } from './files/routes.ts';
import { createFileService } from './files/service.ts';
import { createUploads } from './files/uploads.ts';
import { createMcpSignIns } from './mcp/oauth/service.ts';
import { mcpRoutes } from './mcp/routes.ts';
import { createMcpService } from './mcp/service.ts';
import { memoryRoutes } from './memory/routes.ts';
import { createMemoryService } from './memory/service.ts';
import { messageRoutes } from './messages/routes.ts';
import { createMessageService } from './messages/service.ts';
import { officeRoutes } from './office/routes.ts';
import { createOfficeService } from './office/service.ts';
import { projectRoutes } from './projects/routes.ts';
import { createProjectService } from './projects/service.ts';
import { providerRoutes } from './providers/routes.ts';
import { createProviderService, type ModelTester } from './providers/service.ts';
import { settingsRoutes } from './settings/routes.ts';
import { createSettingsService } from './settings/service.ts';
import { shellRoutes } from './shell/routes.ts';
import { createShellService } from './shell/service.ts';
import { sidebarRoutes } from './sidebar/routes.ts';
import { createSidebarService } from './sidebar/service.ts';
import { skillRoutes } from './skills/routes.ts';
import { createSkillService } from './skills/service.ts';
import { speechRoutes } from './speech/routes.ts';
import { createSpeechService } from './speech/service.ts';
import { systemRoutes } from './system/routes.ts';
import { unsupportedRoutes } from './unsupported/routes.ts';

/** What the stored side needs of the built-in engine, which lives a tier above. */
interface Engine {
  /**
   * Handed in by the caller, so that this tier needs no import from the one above. The agent
   * service gets `command`, the provider service gets `testModel`.
   */
  command: Omit<AgentLaunch, 'env'>;
  testModel: ModelTester;
}

/**
 * Derived from what `startData` returns, so a service added to that object appears here without a
 * second list to keep.
 */
export type DataServices = Awaited<ReturnType<typeof startData>>['services'];

/** One paragraph for each kind of stored thing, below those that it uses. */
export async function startData(base: BaseServices, engine: Engine) {
  const { broadcast, database, folders, secrets } = base;
  // Filled by each paragraph in turn, and returned in the order of the pushes.
  const routes: Route[] = [];

  routes.push(...systemRoutes(base.options));

  routes.push(...assetRoutes());

  // The event carries no data, so the windows learn that a token was spent but not which one.
  const auth = createAuthService(database, () => broadcast('webui.qrTokenSpent', {}));
  const { account, codex } = base.options;
  // The account edition has no password of its own to sign in with.
  const logins = account
    ? (await import('./auth/external-sessions.ts')).createExternalSessions(account.bootstrapSecret, folders.data)
    : { findSession: auth.findSession, routes: authRoutes(auth), getUser: auth.getUser };
  // The administrator routes work on the stored `auth` in both editions. The routes of
  // `authRoutes` are there only without an account.
  routes.push(...logins.routes, ...administratorRoutes(auth, base.tellBrowsers));

  // Comes early because speech, memory, uploads and office documents below all read from it.
  const settings = createSettingsService(database, broadcast);
  routes.push(...settingsRoutes(settings));

  routes.push(...speechRoutes(createSpeechService(settings, secrets)));

  const memory = createMemoryService(database, settings, () => broadcast('memory.changed', {}));
  routes.push(...memoryRoutes(memory));

  const providers = createProviderService(database, secrets, engine.testModel, () =>
    broadcast('providers.changed', {}),
  );
  routes.push(...providerRoutes(providers));

  const components = createComponentService(broadcast, folders.cache);
  // Ties the components to the life of the backend: their `stop` is registered where they are
  // made, not left to the caller.
  base.onStop(components.stop);

  // `binary` is undefined when the options name no codex. `isSole` is true exactly in the account
  // edition.
  const agents = createAgentService(database, secrets, engine.command, { binary: codex?.binary, isSole: !!account });
  agents.onChange(() => broadcast('agents.changed', {}));
  // Needs the agents, the components and the providers, hence its place below all three.
  const tester = createConnectionTester(agents, components.provideAdapter, probeAgent, providers.hasUsableModel);
  routes.push(...agentRoutes(agents, tester));

  // Made long before its routes are pushed: the sign-ins below need `openExternal`, while the
  // routes also need `files`, which comes later.
  const shell = createShellService(findCommand);

  const skills = createSkillService(database, folders.data);

  // One instance goes to both the MCP service and its routes, so a sign-in begun through one is
  // known to the other.
  const mcpSignIns = createMcpSignIns(database, secrets, shell.openExternal);
  const mcp = createMcpService(database, secrets, mcpSignIns, components.provideNode);
  routes.push(...mcpRoutes(mcp, mcpSignIns));

  const assistants = createAssistantService(database, agents, () => broadcast('assistants.changed', {}));
  routes.push(...assistantRoutes(assistants));

  const projects = createProjectService(database, folders.work);
  routes.push(...projectRoutes(projects));
  // The import runs when a peer opens the topic. The module system loads the module once, so later
  // peers do not load it again.
  base.addTopic('scm', async (peer) => (await import('./source-control/topic.ts')).openScmTopic(projects, peer));

  const messages = createMessageService(database);
  // Uploads and conversations need each other. The callback breaks the circle by naming
  // `conversations` before it is declared, which works only because it is called later: a call
  // while `createUploads` itself runs would throw a ReferenceError once the setting is on.
  const uploads = createUploads({
    workFolder: folders.work,
    // The setting is read at each call, so a change counts from the next upload on. Only the
    // boolean true switches it on, not a text such as "true". An unknown conversation, or one
    // without a workspace, gives undefined just as the switched-off setting does.
    findWorkspace: (id) =>
      settings.getClientValue('saveUploadToWorkspace') === true ? conversations.find(id)?.extra.workspace : undefined,
  });
  // `base` is spread first, so the services named after it win should a name ever occur in both.
  const conversations = createConversationService({
    ...base,
    agents,
    assistants,
    skills,
    mcp,
    messages,
    projects,
    uploads,
  });
  routes.push(...conversationRoutes(conversations, projects), ...messageRoutes(messages, conversations.find));
  // Pushed down here, away from where `skills` is made, because the routes look conversations up.
  routes.push(...skillRoutes(skills, conversations.get));

  const sidebar = createSidebarService(database, conversations, projects);
  routes.push(...sidebarRoutes(sidebar));

  const artifacts = createArtifactService(database, conversations, messages, broadcast, folders.data);
  routes.push(...artifactRoutes(artifacts));

  // Gets only the folder lookup of the projects, not the whole service.
  const files = createFileService(projects.findFolder);
  routes.push(...fileRoutes(files, uploads, skills.isSkillFolder));

  base.addTopic('fs', async (peer) => (await import('./explorer/topic.ts')).openFsTopic(files, peer));

  routes.push(...shellRoutes(shell, files));
  // The language is passed as a function, so a change of the setting is seen without a restart.
  routes.push(...officeRoutes(createOfficeService(files, () => settings.getSystem().language, base)));

  routes.push(...unsupportedRoutes());

  // What the tiers above can use. A service that is missing here, such as `shell`, stays private
  // to this function.
  const services = {
    ...base,
    agents,
    artifacts,
    assistants,
    auth,
    components,
    conversations,
    files,
    /** The user as windows know them: in the account edition that is the account, not the owner of the stored rows. */
    getSignedInUser: () => logins.getUser() ?? auth.getUser(),
    mcp,
    memory,
    messages,
    projects,
    providers,
    settings,
    sidebar,
    skills,
    uploads,
  };
  // The lookup comes from `logins`, not from `auth`, so that sessions are checked by the same side
  // that issued them in either edition.
  return { services, routes, findSession: logins.findSession };
}
