/** The parts of the application that a report can be about, in the order in which they are offered. */
export const FEEDBACK_MODULES = Object.entries({
  'agent-detection': 'Permission',
  'assistant-preset': 'Assistant',
  'model-auth': 'LlmConfig',
  'mcp-tools': 'Mcp',
  'skills-plugin': 'Skills',
  channel: 'Channel',
  'conversation-session': 'Chat',
  'search-history': 'Session',
  'workspace-preview': 'Workspace',
  'webui-remote': 'Webui',
  'scheduled-task': 'ScheduledTask',
  'agent-team': 'AgentTeam',
  'display-desktop': 'DisplaySettings',
  'system-settings': 'SystemSettings',
  other: 'Other',
}).map(([tag, name]) => ({
  tag,
  labelKey: `settings.bugReportModule${name}`,
  descriptionKey: `settings.bugReportModule${name}Description`,
}));

export function getModuleLabelKey(tag: string | undefined): string {
  return FEEDBACK_MODULES.find((module) => module.tag === tag)?.labelKey ?? 'settings.bugReportModuleOther';
}
