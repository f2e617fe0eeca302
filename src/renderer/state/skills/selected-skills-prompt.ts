import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { readSkillFileFromBackend } from '../../../common/api/skill-files.ts';

const INSTRUCTION =
  'Apply the following selected skills to this request. Resolve referenced files relative to each skill directory.';

/** Appends the texts of the named skills. With an empty prompt it gives the block to append later. */
export async function wrapPromptWithSelectedSkills(prompt: string, names: readonly string[]): Promise<string> {
  if (names.length === 0) return prompt;
  const skills = await ipcBridge.fs.listAvailableSkills.invoke();
  const entries = await Promise.all(
    names.map(async (name) => {
      const location = skills.find((skill) => skill.name === name)?.location;
      if (location === undefined) throw new Error(`Skill unavailable: ${name}`);
      const text = await readSkillFileFromBackend({ skill_location: location, relative_path: 'SKILL.md' });
      return `Selected skill: ${name}\nSkill directory: ${location}\n${text}`;
    }),
  );
  return `${prompt}\n\n<user_selected_skills>\n${INSTRUCTION}\n${entries.join('\n\n')}\n</user_selected_skills>`;
}
