/** A folder attached to a project. */
export interface ProjectEntry {
  pe_id: string;
  display_name?: string | null;
  display_path: string;
  role: 'workspace' | 'attached';
  runtime_status: 'available' | 'missing' | 'permission_denied' | 'disconnected';
}

export interface Project {
  project_id: string;
  name?: string;
  explorer: { workspace_pe_id: string; entries: ProjectEntry[] };
}
