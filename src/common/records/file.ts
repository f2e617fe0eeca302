export const MAX_UPLOAD_BYTES = 512 * 1024 * 1024;

/** Names a file wherever it lives: in a folder attached to a project, among the uploads, or on the local disk. */
export type FileRef =
  | { kind: 'project'; pe_id: string; relative_path: string }
  | { kind: 'upload'; path: string }
  | { kind: 'local'; path: string };

/** The backend adds it to the name of an upload, ahead of the extension. */
const UPLOAD_SUFFIX = /_kestui_\d{13}(?=(\.\w+)?$)/;

export const withoutUploadSuffix = (path: string) => path.replace(UPLOAD_SUFFIX, '');
