const BLOCK = /\s*<user_selected_skills>[\s\S]*<\/user_selected_skills>\s*$/;

/** The composer appends the whole texts of the selected skills: for the agent, and not for anybody to read. */
export function withoutSelectedSkills(text: string): string {
  return text.replace(BLOCK, '');
}

/** Many skills write the name of their own folder so before their scripts. `location` is that folder or its SKILL.md. */
export function fillSkillFolder(text: string, location: string): string {
  return text.replaceAll(`\${CLAUDE_SKILL_DIR}`, () => location.replace(/[\\/]SKILL\.md$/, ''));
}
