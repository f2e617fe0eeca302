import { z } from 'zod';
import { defineTool } from './tool.ts';

export const planTool = defineTool(
  {
    name: 'UpdatePlan',
    description:
      'Show the user your plan for a task of several steps. Send the whole list again whenever a step changes.',
    input: z.object({
      entries: z.array(z.object({ content: z.string(), status: z.enum(['pending', 'in_progress', 'completed']) })),
    }),
  },
  ({ entries }, { showPlan }) => ({
    title: 'Update the plan',
    async run() {
      await showPlan(entries.map((entry) => ({ ...entry, priority: 'medium' })));
      return 'The plan is shown to the user';
    },
  }),
);
