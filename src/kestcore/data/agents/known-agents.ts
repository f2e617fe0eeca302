import type { AgentAdapter, AgentTraits } from '../../base/acp/service.ts';
import { findOpenCodeVariables } from './opencode.ts';

export interface KnownAgent extends AgentTraits {
  /** The agent's id is also its backend name. */
  id: string;
  name: string;
  description: string;
  /** The agent's own program comes last, after adapters that the user may have installed. The first one found is taken. */
  commands: [string, ...string[]];
  args: string[];
  /** For an own program that does not speak the protocol. */
  adapter?: AgentAdapter;
  /** A file name below /api/assets/logos/agents. */
  logo: string;
  signInHint: string;
}

export const KNOWN_AGENTS: readonly KnownAgent[] = [
  {
    id: 'codex',
    name: 'Codex',
    description: "OpenAI's coding agent",
    commands: ['codex-acp', 'codex'],
    args: [],
    adapter: { id: 'codex-acp', programVariable: 'CODEX_PATH' },
    logo: 'openai.svg',
    signInHint: 'Run "codex login" in a terminal, or set OPENAI_API_KEY.',
    verifiedVersion: '2.13.0',
    asksInTerminal: 'codex',
    keepsClosedSessions: true,
  },
  {
    id: 'claude',
    name: 'Claude',
    description: "Anthropic's coding agent",
    commands: ['claude-agent-acp', 'claude-code-acp', 'claude'],
    args: [],
    adapter: { id: 'claude-agent-acp', programVariable: 'CLAUDE_CODE_EXECUTABLE' },
    logo: 'claude-color.svg',
    signInHint: 'Run "claude" in a terminal and enter /login, or set ANTHROPIC_API_KEY.',
    verifiedVersion: '0.117.1',
    clearCommands: ['clear', 'reset', 'new'],
    asksInTerminal: 'claude',
    variables: {
      // Claude would ask its model once more after each turn, at the user's cost, for a hint that no window shows.
      CLAUDE_CODE_ENABLE_PROMPT_SUGGESTION: 'false',
      // Its own timers end with it, which is when nobody has looked at the chat for a while. Scheduled tasks do not.
      CLAUDE_CODE_DISABLE_CRON: '1',
    },
  },
  {
    id: 'gemini',
    name: 'Gemini',
    description: 'Google Gemini AI command-line tool',
    commands: ['gemini'],
    args: ['--acp'],
    logo: 'gemini-color.svg',
    signInHint: 'Run "gemini" in a terminal and sign in, or set GEMINI_API_KEY.',
    verifiedVersion: '0.72.0',
    needsOwnFileAccess: true,
    trust: {
      variable: 'GEMINI_CLI_TRUST_WORKSPACE',
      taken: ['.gemini'],
      refusedMode: 'autoEdit',
      file: '.gemini/trustedFolders.json',
    },
  },
  {
    id: 'qwen',
    name: 'Qwen Code',
    description: 'The coding agent for Qwen models',
    commands: ['qwen'],
    args: ['--acp'],
    logo: 'qwen-color.svg',
    signInHint: 'Run "qwen" in a terminal and enter /auth.',
    seesForeignWrites: true,
  },
  {
    id: 'opencode',
    name: 'OpenCode',
    description: 'An open-source coding agent for many model providers',
    commands: ['opencode'],
    args: ['acp'],
    logo: 'opencode.svg',
    signInHint: 'Run "opencode auth login" in a terminal.',
    findVariables: findOpenCodeVariables,
  },
  {
    id: 'goose',
    name: 'Goose',
    description: 'An open-source, extensible agent',
    commands: ['goose'],
    args: ['acp'],
    logo: 'goose.svg',
    signInHint: 'Run "goose configure" in a terminal.',
  },
  {
    id: 'kimi',
    name: 'Kimi',
    description: "Moonshot AI's command-line agent",
    commands: ['kimi'],
    args: ['acp'],
    logo: 'kimi.svg',
    signInHint: 'Run "kimi" in a terminal and enter /login.',
    needsOwnFileAccess: true,
  },
  {
    id: 'copilot',
    name: 'GitHub Copilot',
    description: "GitHub's command-line agent",
    commands: ['copilot'],
    args: ['--acp'],
    logo: 'githubcopilot.svg',
    signInHint: 'Run "copilot" in a terminal and enter /login.',
    refusesStdioServers: true,
    asksInTerminal: 'copilot',
  },
];
