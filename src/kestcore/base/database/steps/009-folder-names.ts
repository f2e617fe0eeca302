/**
 * Adds an optional display name; folders that already exist get NULL.
 */
export const folderNamesStep = `
ALTER TABLE project_folders ADD COLUMN display_name TEXT;
`;
