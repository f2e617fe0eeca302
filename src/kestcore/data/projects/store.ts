import { sep } from 'node:path';
import type { ProjectEntry } from '../../../common/records/project.ts';
import type { Database } from '../../base/database/database.ts';

/** A project with its workspace folder. */
export interface StoredProject {
  id: string;
  name: string;
  pe_id: string;
  path: string;
  /** 1 when we made the folder and nobody has chosen it since. */
  is_temporary: number;
}

export interface StoredFolder {
  pe_id: string;
  path: string;
  role: ProjectEntry['role'];
  display_name: string | null;
}

const INSERT_FOLDER =
  'INSERT INTO project_folders (pe_id, project_id, path, role, display_name) VALUES (?, ?, ?, ?, ?)';

const SELECT = `SELECT id, name, pe_id, path, is_temporary
  FROM projects JOIN project_folders ON project_id = id AND role = 'workspace'`;

export function createProjectStore({ sql, transaction }: Database) {
  return {
    find: (id: string) => sql<StoredProject>(`${SELECT} WHERE id = ?`).get(id),
    findByPath: (path: string) => sql<StoredProject>(`${SELECT} WHERE path = ?`).get(path),

    findFolder: (peId: string) =>
      sql<{ path: string }>('SELECT path FROM project_folders WHERE pe_id = ?').get(peId)?.path,

    listFolders: (id: string) =>
      sql<StoredFolder>(
        'SELECT pe_id, path, role, display_name FROM project_folders WHERE project_id = ? ORDER BY rowid',
      ).all(id),

    hasFolderWithin: (path: string) =>
      sql('SELECT 1 FROM project_folders WHERE path = ? OR instr(path, ?) = 1').get(path, path + sep) !== undefined,

    insertFolder(id: string, { pe_id, path, role, display_name }: StoredFolder): void {
      sql(INSERT_FOLDER).run(pe_id, id, path, role, display_name);
    },

    removeFolder(peId: string): void {
      sql('DELETE FROM project_folders WHERE pe_id = ?').run(peId);
    },

    insert({ id, name, pe_id, path, is_temporary }: StoredProject): void {
      transaction(() => {
        sql('INSERT INTO projects VALUES (?, ?, ?)').run(id, name, is_temporary);
        sql(INSERT_FOLDER).run(pe_id, id, path, 'workspace', null);
      });
    },

    makePermanent(id: string): void {
      sql('UPDATE projects SET is_temporary = 0 WHERE id = ?').run(id);
    },

    /** False while a conversation belongs to it. */
    removeIfUnused: (id: string) =>
      sql(
        'DELETE FROM projects WHERE id = :id AND NOT EXISTS (SELECT 1 FROM conversations WHERE project_id = :id)',
      ).run({ id }).changes > 0,
  };
}
