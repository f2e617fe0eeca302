import { parseSkillFile } from '../../data/skills/skill-file.ts';

const SUGGESTION = /\[SKILL_SUGGEST\](.*?)\[\/SKILL_SUGGEST\]/is;
const CODE_FENCE = /^```\w*\n(.*)\n```$/s;

const INVITATION = `If you found a way of doing this task that later runs should repeat, end your answer with it:
[SKILL_SUGGEST]
---
name: short-name
description: One sentence.
---
The steps, the sources and the form of the result.
[/SKILL_SUGGEST]`;

/** The task may have been changed since. */
const SAVED = 'Follow the skill that the user saved for this task, as far as it fits what you are asked to do now:';

/** What the agent is told before the prompt of a run. A task is invited to suggest a skill until it has done so once. */
export function guideRun(name: string, { skill, wasSuggested }: { skill?: string; wasSuggested: boolean }): string {
  const lead = `This is a run of the scheduled task "${name}". Do it now; it is already scheduled, and nobody may be watching.`;
  const advice = skill ? `${SAVED}\n${skill}` : !wasSuggested && INVITATION;
  return ['<scheduled_task>', lead, advice, '</scheduled_task>'].filter(Boolean).join('\n');
}

export async function readSuggestion(reply: string, taskName: string) {
  const skillContent = SUGGESTION.exec(reply)?.[1]?.trim().replace(CODE_FENCE, '$1');
  if (!skillContent) return undefined;
  // Instructions without a proper head are still worth offering.
  const head = await parseSkillFile(skillContent).catch(() => undefined);
  return { name: head?.name ?? taskName, description: head?.description ?? '', skillContent };
}
