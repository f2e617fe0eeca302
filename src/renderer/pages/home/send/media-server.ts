import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { BUILTIN_IMAGE_GEN_NAME, isMediaStudioServer } from '../../../../common/builtin-mcp.ts';
import type { NewConversation } from './create-request.ts';

/** The media studio's tools join every new conversation, in place of the image server. */
export async function joinMediaServer(choices: NewConversation): Promise<NewConversation> {
  // The host registers it after the page has loaded, so the page's own list serves only when no new one can be had.
  const listed = await ipcBridge.mcpService.listServers.invoke().catch(() => choices.mcpServers);
  const media = listed.find(isMediaStudioServer);
  if (!media) return choices;
  const others = choices.mcpServers.filter(({ id, name }) => id !== media.id && name !== BUILTIN_IMAGE_GEN_NAME);
  const mcpServers = [...others, media];
  const mcpIds = [...new Set([...choices.mcpIds, media.id])].filter((id) =>
    mcpServers.some((server) => server.id === id),
  );
  return { ...choices, mcpServers, mcpIds };
}
