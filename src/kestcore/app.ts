import { openProcessRegistry, probeAgent } from './acp/service.ts';
import { createConnectionTester } from './agents/connection-test.ts';
import { findCommand } from './agents/find-command.ts';
import { agentRoutes } from './agents/routes.ts';
import { createAgentService } from './agents/service.ts';
import { createAgentStore } from './agents/store.ts';
import { artifactRoutes } from './artifacts/routes.ts';
import { createArtifactService } from './artifacts/service.ts';
import { assetRoutes } from './assets/routes.ts';
import { assistantRoutes } from './assistants/routes.ts';
import { createAssistantService } from './assistants/service.ts';
import { authRoutes } from './auth/routes.ts';
import { createUserStore } from './auth/store.ts';
import { butlerRoutes } from './butler/routes.ts';
import { createButler } from './butler/service.ts';
import { conversationRoutes } from './conversations/routes.ts';
import { createConversationService } from './conversations/service.ts';
import { noteDamage, openDatabase } from './database/open.ts';
import { extensionRoutes } from './extensions/routes.ts';
import { fileRoutes } from './files/routes.ts';
import { createFileService } from './files/service.ts';
import { createUploads } from './files/uploads.ts';
import { startServer } from './http/server.ts';
import { kestrixCommand, testModel } from './kestrix/service.ts';
import { mcpRoutes } from './mcp/routes.ts';
import { createMcpService } from './mcp/service.ts';
import { createMcpStore } from './mcp/store.ts';
import { messageRoutes } from './messages/routes.ts';
import { createMessageService } from './messages/service.ts';
import type { BackendOptions } from './process/options.ts';
import { projectRoutes } from './projects/routes.ts';
import { createProjectService } from './projects/service.ts';
import { providerRoutes } from './providers/routes.ts';
import { createProviderService } from './providers/service.ts';
import { createProviderStore } from './providers/store.ts';
import { createRealtimeHub } from './realtime/hub.ts';
import { createSecrets } from './secrets/service.ts';
import { sessionRoutes } from './sessions/routes.ts';
import { type SessionService, startSessionService } from './sessions/service.ts';
import { createSessionStore } from './sessions/store.ts';
import { settingsRoutes } from './settings/routes.ts';
import { createSettingsService } from './settings/service.ts';
import { createSettingsStore } from './settings/store.ts';
import { shellRoutes } from './shell/routes.ts';
import { createShellService } from './shell/service.ts';
import { sidebarRoutes } from './sidebar/routes.ts';
import { createSidebarService } from './sidebar/service.ts';
import { skillRoutes } from './skills/routes.ts';
import { createSkillService } from './skills/service.ts';
import { systemRoutes } from './system/routes.ts';

/** Creates the backend's parts, joins them and listens. */
export async function startBackend(options: BackendOptions) {
  const { folders } = options;
  // What is deferred here is stopped in reverse order, also when the start fails half-way.
  await using starting = new AsyncDisposableStack();

  const database = openDatabase(folders.data, options.shouldRecoverDatabase);
  starting.defer(database.close);
  const realtime = createRealtimeHub();
  starting.defer(realtime.stop);
  const { broadcast } = realtime;

  const secrets = createSecrets(folders.data);
  const settings = createSettingsService(createSettingsStore(database), broadcast);
  const providers = createProviderService(createProviderStore(database), secrets, testModel);
  const agents = createAgentService(createAgentStore(database), secrets, kestrixCommand(folders.data));
  const skills = createSkillService(folders.data);
  const mcp = createMcpService(createMcpStore(database), secrets);
  const projects = createProjectService(database, folders.work);
  const files = createFileService(projects.findFolder);
  const assistants = createAssistantService(database, agents);
  const messages = createMessageService(database);
  const conversations = createConversationService({
    database,
    secrets,
    broadcast,
    agents,
    assistants,
    skills,
    mcp,
    messages,
    projects,
    getLive: () => sessions,
  });
  const artifacts = createArtifactService(database, conversations, broadcast);
  const butler = createButler(
    { agents, assistants, mcp, providers, skills, logFolder: folders.log },
    (): number => server.port,
  );
  const sessions: SessionService = startSessionService({
    store: createSessionStore(database),
    registry: await openProcessRegistry(folders.data),
    broadcast,
    agents,
    artifacts,
    butler,
    conversations,
    files,
    mcp,
    messages,
    providers,
    settings,
    skills,
  });
  starting.defer(sessions.stop);
  const uploads = createUploads({
    workFolder: folders.work,
    findWorkspace: (id) =>
      settings.getClientValue('saveUploadToWorkspace') === true ? conversations.find(id)?.extra.workspace : undefined,
  });

  const server = await startServer({
    port: options.port,
    hostSecret: options.hostSecret,
    routes: [
      ...systemRoutes(options),
      ...authRoutes(createUserStore(database)),
      ...settingsRoutes(settings),
      ...providerRoutes(providers),
      ...agentRoutes(agents, createConnectionTester(agents, probeAgent, providers.hasUsableModel)),
      ...assetRoutes(),
      ...assistantRoutes(assistants),
      ...projectRoutes(projects),
      ...conversationRoutes(conversations, projects),
      ...sessionRoutes(sessions),
      ...messageRoutes(messages, conversations.find),
      ...sidebarRoutes(createSidebarService(database, conversations, projects)),
      ...artifactRoutes(artifacts),
      ...fileRoutes(files, uploads),
      ...shellRoutes(createShellService(findCommand), files),
      ...skillRoutes(skills),
      ...mcpRoutes(mcp),
      ...butlerRoutes(butler),
      ...extensionRoutes(),
    ],
    acceptSocket: realtime.acceptSocket,
    onUnexpectedError: (error) => noteDamage(folders.data, error),
  });
  starting.defer(server.stop);

  const running = starting.move();
  let stopped: Promise<void> | undefined;
  return { port: server.port, stop: () => (stopped ??= running.disposeAsync()) };
}
