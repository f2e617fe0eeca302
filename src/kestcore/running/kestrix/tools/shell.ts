import { addAbortListener } from 'node:events';
import { z } from 'zod';
import { startPatience } from '../../../base/waiting.ts';
import { SHELL, startCommand } from './command.ts';
import { defineTool } from './tool.ts';

export const shellTool = defineTool(
  {
    name: 'Shell',
    kind: 'execute',
    description: `Run a command with ${SHELL} in the workspace and get its output. It can read no input. Start a server in the background, with its output sent to a file. It ends with the conversation; what the user is to keep, such as an opened program, needs a session of its own (setsid).`,
    input: z.object({
      command: z.string().min(1),
      timeout_seconds: z.number().positive().max(3_600).default(600),
    }),
  },
  ({ command, timeout_seconds }, { workspace, signal, turnEnd, background }) => ({
    title: command,
    reach: { type: 'command', command, workspace },
    async run() {
      const running = await startCommand(command, workspace, signal);
      // Stopping the turn also ends what its earlier commands left in the background.
      turnEnd.defer(() => (signal.aborted ? running.stop() : background.add(running)));
      let isOverdue = false;
      using _patience = startPatience(timeout_seconds * 1_000, () => {
        isOverdue = true;
        void running.stop();
      });
      using _stopping = addAbortListener(signal, () => void running.stop());

      const status = await running.finished;
      signal.throwIfAborted();
      const output = running.readOutput();
      if (status === 0 && !isOverdue) return output || '[No output]';
      const ending = isOverdue ? `Stopped after ${timeout_seconds} seconds` : `Exit status ${status}`;
      throw new Error(`${output}\n[${ending}]`.trimStart());
    },
  }),
);
