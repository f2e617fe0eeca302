import { listProcesses } from '../../../base/acp/service.ts';

interface Command {
  /** The id of the command's process group. */
  id: number;
  stop(): Promise<void>;
  dismiss(): void;
}

export type Background = ReturnType<typeof createBackground>;

/** What the commands of one session have left running. Their watchers stay, so it ends with this process, too. */
export function createBackground() {
  const commands = new Set<Command>();

  /** Whether anything still runs. */
  async function look(): Promise<boolean> {
    const known = [...commands];
    const members = Map.groupBy(await listProcesses(), ({ groupId }) => groupId);
    // Without `ps` nobody can tell.
    if (members.size === 0) return false;
    for (const command of known) {
      // One process of the group is the watcher.
      if ((members.get(command.id)?.length ?? 0) > 1) continue;
      command.dismiss();
      commands.delete(command);
    }
    return commands.size > 0;
  }

  return {
    add: (command: Command) => void commands.add(command),
    look,
    end: () => Promise.all([...commands].map((command) => command.stop())),
  };
}
