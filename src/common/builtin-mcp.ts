/**
 * Holds the names of two MCP servers, and recognises one of them under three exact, case-sensitive
 * spellings.
 */
export const BUILTIN_IMAGE_GEN_NAME = 'kestui-image-generation';

export const MEDIA_STUDIO_SERVER_NAME = 'Orvel Rure Media Studio';
const MEDIA_STUDIO_SERVER_NAMES = [MEDIA_STUDIO_SERVER_NAME, 'ORVEL Rure Media Studio', 'KestUi Media Studio'];

export function isMediaStudioServer({ name }: { name: string }): boolean {
  return MEDIA_STUDIO_SERVER_NAMES.includes(name);
}
