/**
 * Builds a skill's Markdown, its name and description in front matter.
 */
export function skillFile(name: string, text = 'Do it well.'): string {
  return `---\nname: ${name}\ndescription: All about ${name}\n---\n${text}\n`;
}
