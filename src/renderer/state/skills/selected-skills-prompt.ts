import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { fillSkillFolder } from '../../../common/selected-skills.ts';
import { reloadSkills } from './available-skills.ts';

const INSTRUCTION =
  'Apply the following selected skills to this request. Resolve referenced files relative to each skill directory.';

/** Appends the texts of the named skills. With an empty prompt it gives the block to append later. */
export async function wrapPromptWithSelectedSkills(
  prompt: string,
  names: readonly string[],
  conversation_id?: string,
): Promise<string> {
  if (names.length === 0) return prompt;
  const listed = await ipcBridge.fs.listAvailableSkills.invoke();
  // A conversation keeps a copy of each skill that it has used, which serves when the skill is deleted.
  const kept = conversation_id
    ? await ipcBridge.fs.materializeSkillsForAgent.invoke({ conversation_id, skills: names })
    : [];
  const skills = [...listed, ...kept];
  const entries = await Promise.all(
    names.map(async (name) => {
      const location = skills.find((skill) => skill.name === name)?.location;
      if (location === undefined) throw missingSkill(name);
      const text = await ipcBridge.fs.readSkillFile.invoke({ skill_location: location, relative_path: 'SKILL.md' });
      return `Selected skill: ${name}\nSkill directory: ${location}\n${fillSkillFolder(text, location)}`;
    }),
  );
  return `${prompt}\n\n<user_selected_skills>\n${INSTRUCTION}\n${entries.join('\n\n')}\n</user_selected_skills>`;
}

/** For a new conversation, which would begin without the ones that are gone. */
export async function requireListedSkills(names: readonly string[]): Promise<void> {
  if (names.length === 0) return;
  const listed = await ipcBridge.fs.listAvailableSkills.invoke();
  const missing = names.find((name) => !listed.some((skill) => skill.name === name));
  if (missing === undefined) return;
  // The menu then shows the missing skill, to be taken out.
  void reloadSkills();
  throw missingSkill(missing);
}

const missingSkill = (name: string) => new Error(`Skill unavailable: ${name}`);
