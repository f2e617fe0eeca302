const BLOCK = /\s*<user_selected_skills>[\s\S]*<\/user_selected_skills>\s*$/;

/** The composer appends the whole texts of the selected skills: for the agent, and not for anybody to read. */
export function withoutSelectedSkills(text: string): string {
  return text.replace(BLOCK, '');
}
