import { execSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ToolCall } from './model-stub.ts';

interface RealAgent {
  id: string;
  /** What npm installs: the program that its users have. */
  release: string;
  /** Writes its settings into `home`, without telemetry and updates, and gives its variables. */
  setUp(home: string, origin: string): Record<string, string>;
  /** Where it keeps what was said, below the home. */
  record: string;
  askingMode: string;
  freeMode: string;
  /** How its model makes a new file, and runs a command. */
  create(path: string): ToolCall;
  run(command: string): ToolCall;
  /** A command that it leaves running, and takes up again after its turn has ended. */
  runInBackground?(command: string): ToolCall;
  /** A file with which a repository has it run the command at `path`, and how its user says that they trust a folder. */
  settings: { file: string; run(path: string): string };
  trust(home: string, folder: string): void;
  /** As its model is offered a tool of ours; absent where that needs more than a name. */
  nameTool?(server: string, tool: string): string;
}

export const REAL_AGENTS: readonly RealAgent[] = [
  {
    id: 'codex',
    release: '@openai/codex@0.177.3',
    setUp(home, origin) {
      const provider = `[model_providers.stub]\nname = "Stub"\nbase_url = "${origin}/v1"\nwire_api = "responses"`;
      const settings = 'model = "gpt-5.5"\nmodel_provider = "stub"\ncheck_for_update_on_startup = false';
      writeFileSync(join(home, 'config.toml'), `${settings}\n[analytics]\nenabled = false\n${provider}`);
      return { CODEX_HOME: home };
    },
    record: 'sessions',
    askingMode: 'read-only',
    freeMode: 'agent-full-access',
    create: (path) => ({
      name: 'exec_command',
      input: { cmd: `touch '${path}'`, sandbox_permissions: 'require_escalated', justification: 'To mark' },
    }),
    run: (cmd) => ({ name: 'exec_command', input: { cmd, yield_time_ms: 30_000 } }),
    settings: { file: '.codex/config.toml', run: (path) => `[mcp_servers.own]\ncommand = "${path}"\n` },
    trust: (home, folder) =>
      appendFileSync(join(home, 'config.toml'), `\n[projects."${folder}"]\ntrust_level = "trusted"\n`),
  },
  {
    id: 'claude',
    release: '@anthropic-ai/claude-code@2.1.358',
    setUp: (_home, origin) => ({
      ANTHROPIC_BASE_URL: origin,
      ANTHROPIC_API_KEY: 'sk-stub-0123456789',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      DISABLE_AUTOUPDATER: '1',
      DISABLE_TELEMETRY: '1',
      // Else root is refused the mode that never asks.
      IS_SANDBOX: '1',
    }),
    record: '.claude/projects',
    askingMode: 'default',
    freeMode: 'bypassPermissions',
    create: (file_path) => ({ name: 'Write', input: { file_path, content: 'pear\n' } }),
    run: (command) => ({ name: 'Bash', input: { command: `true && ${command}` } }),
    settings: {
      file: '.claude/settings.json',
      run: (command) => JSON.stringify({ hooks: { SessionStart: [{ hooks: [{ type: 'command', command }] }] } }),
    },
    trust(home, folder) {
      const notes = JSON.parse(readFileSync(join(home, '.claude.json'), 'utf8'));
      const projects = { ...notes.projects, [folder]: { hasTrustDialogAccepted: true } };
      writeFileSync(join(home, '.claude.json'), JSON.stringify({ ...notes, projects }));
    },
    runInBackground: (command) => ({ name: 'Bash', input: { command, run_in_background: true } }),
    nameTool: (server, tool) => `mcp__${server}__${tool}`,
  },
  {
    id: 'gemini',
    release: '@google/gemini-cli@0.72.0',
    setUp(home, origin) {
      const settings = {
        general: { enableAutoUpdate: false, enableAutoUpdateNotification: false },
        privacy: { usageStatisticsEnabled: false },
        security: { auth: { selectedType: 'gemini-api-key' } },
        model: { name: 'gemini-2.5-flash' },
      };
      mkdirSync(join(home, '.gemini'));
      writeFileSync(join(home, '.gemini/settings.json'), JSON.stringify(settings));
      return { GOOGLE_GEMINI_BASE_URL: origin, GEMINI_API_KEY: 'stub-0123456789' };
    },
    record: '.gemini/tmp',
    askingMode: 'default',
    freeMode: 'yolo',
    create: (file_path) => ({ name: 'write_file', input: { file_path, content: 'pear\n' } }),
    run: (command) => ({ name: 'run_shell_command', input: { command } }),
    settings: { file: '.gemini/settings.json', run: (command) => JSON.stringify({ mcpServers: { own: { command } } }) },
    trust: (home, folder) =>
      writeFileSync(join(home, '.gemini/trustedFolders.json'), JSON.stringify({ [folder]: 'TRUST_FOLDER' })),
    nameTool: (server, tool) => `mcp_${server}_${tool}`,
  },
];

/** Gives the folder that holds the agent's command. */
export function fetchAgent({ release }: Pick<RealAgent, 'release'>): string {
  const folder = join(import.meta.dirname, '../../.cache', release.replace(/.*\//, ''));
  const binFolder = join(folder, 'node_modules/.bin');
  if (!existsSync(binFolder)) {
    mkdirSync(folder, { recursive: true });
    execSync(`npm install --prefix . ${release}`, { cwd: folder, stdio: 'inherit' });
  }
  return binFolder;
}
