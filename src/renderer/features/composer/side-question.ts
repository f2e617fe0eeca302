export function supportsSideQuestion({ type, backend }: { type: string; backend?: string }): boolean {
  return type === 'acp' && backend === 'claude';
}

/** The question after "/btw", which may be empty; nothing for any other text. */
export function parseSideQuestion(text: string): string | undefined {
  return /^\/btw(?:\s+|$)(.*)$/is.exec(text.trim())?.[1];
}
