/*
 * Turns the details of a confirmation into a translated question and its choices. MCP tools have
 * their own question and a finer set of choices, with the tool and server names filled in.
 */
import type { TFunction } from 'i18next';
import type { ToolConfirmationDetails } from '../../../../common/records/tool-call.ts';

const QUESTIONS = { edit: 'applyChange', exec: 'allowExecution', info: 'proceed' };
/**
 * The keys are the values sent back as the answer, the values name the texts, and their order is
 * the order on screen.
 */
const LABELS = { proceed_once: 'yesAllowOnce', proceed_always: 'yesAllowAlways', cancel: 'no' };
const MCP_LABELS = {
  proceed_once: 'yesAllowOnce',
  proceed_always_tool: 'yesAlwaysAllowTool',
  proceed_always_server: 'yesAlwaysAllowServer',
  cancel: 'no',
};

export function getToolConfirmationOptions(details: ToolConfirmationDetails, t: TFunction) {
  const isMcp = details.type === 'mcp';
  const names = isMcp ? { toolName: details.tool_name, serverName: details.server_name } : {};
  const text = (name: string) => t(`messages.confirmation.${name}`, names);
  return {
    question: text(isMcp ? 'allowMCPTool' : QUESTIONS[details.type]),
    options: Object.entries(isMcp ? MCP_LABELS : LABELS).map(([value, name]) => ({ value, label: text(name) })),
  };
}
