/** Agents as child processes, spoken to with the Agent Client Protocol. Knows nothing of conversations. */
export type { AgentAdapter, AgentLaunch, AgentReport, AgentTraits } from './agent.ts';
export { capabilitiesOf, closeSession, openSession, toSlashCommands } from './capabilities.ts';
export type { SessionClient } from './client.ts';
export { type AgentConnection, connectAgent, duringStart } from './connection.ts';
export {
  AgentFailure,
  agentFailure,
  describeFailure,
  isAgentRefusal,
  isSessionLost,
  needsSignIn,
  sayAll,
  withSignInHint,
} from './failure.ts';
export { createSessionFiles, type SessionFiles } from './files.ts';
export { createSessionOptions, type OptionCategory, type SessionOptions } from './options.ts';
export { type ProbeResult, probeAgent } from './probe.ts';
export { groupsBelow, killWindowsTree, listProcesses, signalGroups } from './processes.ts';
export { openProcessRegistry, type ProcessRegistry } from './registry.ts';
export { SIGNED_OUT } from './sign-in.ts';
export { createTerminals, type TerminalWatcher } from './terminals.ts';
export { toWindowsLine } from './windows-line.ts';
