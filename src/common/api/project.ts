/*
 * Builds the calls that read a project, resolve a file reference within it, and attach or remove
 * its folders. Each route starts from `at`, which places the project's id.
 */
import { httpDelete, httpGet, httpPost } from '../backend-client/descriptors.ts';
import { path } from '../backend-client/path.ts';
import type { FileRef } from '../records/file.ts';
import type { Project, ProjectEntry } from '../records/project.ts';

type OfProject<Fields = unknown> = { project_id: string } & Fields;

const at = ({ project_id }: OfProject) => path`/api/projects/${project_id}`;

/**
 * The body mappers pick fields by name, so a new parameter is not sent until it is added there
 * too. `removeFolder` joins two path pieces, as in `/api/projects/p1/folders/f1`.
 */
export const project = {
  get: httpGet<Project, OfProject>(at),
  resolveRef: httpPost<{ file: FileRef }, OfProject<{ file: FileRef }>>(
    (params) => `${at(params)}/resolve-ref`,
    ({ file }) => ({ file }),
  ),
  attachFolder: httpPost<ProjectEntry, OfProject<{ uri: string; display_name?: string }>>(
    (params) => `${at(params)}/folders`,
    ({ uri, display_name }) => ({ uri, display_name }),
  ),
  removeFolder: httpDelete<void, OfProject<{ pe_id: string }>>((params) => at(params) + path`/folders/${params.pe_id}`),
};
