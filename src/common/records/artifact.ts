/**
 * Describes the artifacts of a conversation. The `kind` of an artifact decides the shape of its
 * payload through `PayloadOfKind`, and a deliverable's payload carries its versions, each with a
 * state besides that of the whole. `ArtifactVersionRef` points at one version by three ids.
 */
export type DeliverableState = 'waiting' | 'running' | 'ready' | 'failed' | 'verification_required' | 'missing';

export interface ArtifactVersion {
  version_id: string;
  created_at: number;
  state: DeliverableState;
  mime_type: string;
  file_name: string;
  file_path: string;
  /** The turn that made it. */
  source_run_id?: string;
  /** SHA-256. */
  checksum?: string;
}

export interface ArtifactPayload {
  title: string;
  /** "image" marks an image slot. */
  kind: string;
  state: DeliverableState;
  slot_id: string;
  position: number;
  /** Rises with every change. */
  revision: number;
  adopted_version_id?: string;
  versions: ArtifactVersion[];
}

export interface PayloadOfKind {
  deliverable: ArtifactPayload;
  cron_trigger: { cron_job_id: string; cron_job_name: string };
  skill_suggest: { cron_job_id: string; name: string; description: string; skillContent: string };
}

export type ArtifactStatus = 'active' | 'pending' | 'saved' | 'dismissed';

/**
 * Indexing the mapped type by `Kind` gives a union with one member per kind, so a test of `kind`
 * also narrows `payload`. A new key in `PayloadOfKind` joins the default union by itself.
 */
export type Artifact<Kind extends keyof PayloadOfKind = keyof PayloadOfKind> = {
  [K in Kind]: {
    id: string;
    conversation_id: string;
    kind: K;
    status: ArtifactStatus;
    created_at: number;
    updated_at: number;
    payload: PayloadOfKind[K];
  };
}[Kind];

export interface ArtifactVersionRef {
  conversation_id: string;
  artifact_id: string;
  version_id: string;
}
