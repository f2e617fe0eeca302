/*
 * Describes the HTTP calls and pushed events of a conversation as one table of descriptors, on
 * which callers use invoke for a request. A request takes its path from one of the small builders
 * below and, where it needs one, its body from an inline function or from conversation-bodies.ts.
 * Answers that carry a conversation in its wire form pass through fromApiConversation, so callers
 * work with the application's record and not with the backend's. No state is kept here; changes on
 * the backend reach listeners through the event entries.
 */
import { httpDelete, httpGet, httpPatch, httpPost, noBody } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type { SlashCommand } from '../records/agent.ts';
import type { Artifact, ArtifactStatus, ArtifactVersionRef } from '../records/artifact.ts';
import type { ConfigOptionList } from '../records/config-option.ts';
import type { AskAnswer, Confirmation, ConfirmationAnswer } from '../records/confirmation.ts';
import {
  type ApiConversation,
  type Conversation,
  type ConversationListChange,
  type ConversationRuntimeState,
  type CreateConversationRequest,
  fromApiConversation,
  type SendMessageRequest,
  type SendMessageResult,
  type SideQuestionAnswer,
  type TaskCheckpoint,
} from '../records/conversation.ts';
import type { ContextUsage } from '../records/usage.ts';
import {
  buildCloneBody,
  buildCreateConversationBody,
  buildUpdateBody,
  type UpdateConversationRequest,
} from './conversation-bodies.ts';
import { backendEvent, mappedBackendEvent } from './emitters.ts';
import type { ById, In } from './params.ts';
import { fromApiTurnCompleted } from './turn-completed.ts';
import { getWorkspace } from './workspace.ts';

/**
 * In supplies conversation_id, so an artifact is addressed by both ids together.
 */
type OfArtifact<Fields> = In<{ artifact_id: string } & Fields>;
/**
 * call_id goes into the path while msg_id travels in the body, so leaving out msg_id does not
 * change the address.
 */
type OfCall<Fields> = In<{ call_id: string; msg_id?: string } & Fields>;
/**
 * Shared by the answers of restartRuntime and stop and by the entries of listActive, so a caller
 * can take the runtime state from them in the same way.
 */
type WithRuntime = { runtime: ConversationRuntimeState };

/**
 * Serves the calls whose parameter is named id, while the builder after it reads conversation_id.
 * Passing the wrong kind of parameters would leave the path without its value.
 */
const byId = ({ id }: ById) => path`/api/conversations/${id}`;
/**
 * The path tag encodes what is put in, so an id cannot add a segment: request_id a/b in answerAsk
 * becomes asks/a%2Fb/answer.
 */
const at = ({ conversation_id }: In) => path`/api/conversations/${conversation_id}`;
/**
 * Returns a path function, not a path: below('/fork') called with conversation c gives
 * /api/conversations/c/fork. The text in rest is appended without encoding, so it must be a fixed
 * suffix with its leading slash; values belong in a path template.
 */
const below = (rest: string) => (params: In) => at(params) + rest;
/**
 * Used alone for the two PATCH calls and as the prefix of the version addresses. The unknown in
 * the type adds no demand, so parameters with further fields fit too.
 */
const atArtifact = (params: OfArtifact<unknown>) => at(params) + path`/artifacts/${params.artifact_id}`;
const atTask = (params: In<{ task_id: string }>) => at(params) + path`/tasks/${params.task_id}`;
/**
 * confirmMessage and confirmation.confirm post to this same address and differ only in the body:
 * the first sends confirm_key under the name data, the second sends data along with always_allow.
 */
const confirmPath = (params: OfCall<unknown>) => at(params) + path`/confirmations/${params.call_id}/confirm`;
/**
 * map also hands the index and the whole array to fromApiConversation, so an optional second
 * parameter added there would silently receive the index.
 */
const fromApiList = (records: ApiConversation[]) => records.map(fromApiConversation);

/**
 * Body functions name the fields to send, which keeps path ids out of the body, and JSON drops
 * those that are undefined. So resumeTask with content of one blank trims it to nothing and sends
 * {}, while a null turn_id in stop stays in the body as null. In answerAsk, decline wins over any
 * answers given; with neither, an empty answers list is sent. confirmation.confirm sends
 * always_allow as false unless the caller sets it. listChanged maps its conversation only if the
 * change carries one.
 */
export const conversation = {
  create: withResponseMap(
    httpPost<ApiConversation, CreateConversationRequest>('/api/conversations', buildCreateConversationBody),
    fromApiConversation,
  ),
  createWithConversation: withResponseMap(
    httpPost<ApiConversation, { conversation: Conversation }>('/api/conversations/clone', buildCloneBody),
    fromApiConversation,
  ),
  get: withResponseMap(httpGet<ApiConversation, ById>(byId, { silentStatuses: [404] }), fromApiConversation),
  getAssociateConversation: withResponseMap(httpGet<ApiConversation[], In>(below('/associated')), fromApiList),
  listByCronJob: withResponseMap(
    httpGet<ApiConversation[], { cron_job_id: string }>(
      ({ cron_job_id }) => path`/api/cron/jobs/${cron_job_id}/conversations`,
    ),
    fromApiList,
  ),
  remove: httpDelete<boolean, ById>(byId),
  /** Answers a true value when the change was stored. */
  update: httpPatch<unknown, UpdateConversationRequest>(byId, buildUpdateBody),
  reset: httpPost<unknown, ById>((params) => `${byId(params)}/reset`),
  fork: withResponseMap(
    httpPost<ApiConversation, In<{ message_id: string }>>(below('/fork'), ({ message_id }) => ({ message_id })),
    fromApiConversation,
  ),

  ensureRuntime: httpPost<ConfigOptionList, In>(below('/runtime/ensure'), noBody),
  restartRuntime: httpPost<WithRuntime, In>(below('/runtime/restart'), noBody),
  activeLease: httpPost<unknown, In>(below('/active-lease'), noBody),
  stop: httpPost<WithRuntime, In<{ turn_id?: string | null }>>(below('/cancel'), ({ turn_id }) => ({ turn_id })),
  killTerminal: httpPost<unknown, In<{ terminal_id: string }>>(
    (params) => at(params) + path`/terminals/${params.terminal_id}/kill`,
    noBody,
  ),
  activeCount: httpGet<number>('/api/conversations/active-count'),
  listActive: httpGet<(WithRuntime & { conversation_id: string })[]>('/api/conversations/active'),
  sendMessage: httpPost<SendMessageResult, SendMessageRequest>(
    below('/messages'),
    ({ input, files, sessions, artifact_references, loading_id, inject_skills, msg_id }) => ({
      content: input,
      files,
      sessions,
      artifact_references,
      loading_id,
      inject_skills,
      msg_id,
    }),
  ),
  getTaskCheckpoint: httpGet<TaskCheckpoint | null, In<{ task_id: string }>>(
    (params) => `${atTask(params)}/checkpoint`,
  ),
  resumeTask: httpPost<unknown, In<{ task_id: string; content?: string }>>(
    (params) => `${atTask(params)}/resume`,
    ({ content }) => ({ content: content?.trim() || undefined }),
  ),
  getSlashCommands: httpGet<SlashCommand[], In>(below('/slash-commands')),
  getUsage: httpGet<ContextUsage | null, In>(below('/usage')),
  askSideQuestion: httpPost<SideQuestionAnswer | undefined, In<{ question: string }>>(
    below('/side-question'),
    ({ question }) => ({ question }),
  ),
  confirmMessage: httpPost<unknown, OfCall<{ confirm_key: string }>>(confirmPath, ({ msg_id, confirm_key }) => ({
    msg_id,
    data: confirm_key,
  })),
  answerAsk: httpPost<unknown, In<{ request_id: string; answers?: AskAnswer[]; decline?: boolean }>>(
    (params) => at(params) + path`/asks/${params.request_id}/answer`,
    ({ decline, answers = [] }) => (decline ? { decline: true } : { answers }),
  ),

  listArtifacts: httpGet<Artifact[], In>(below('/artifacts')),
  artifactContent: httpGet<Blob, ArtifactVersionRef>(
    (params) => atArtifact(params) + path`/versions/${params.version_id}/content`,
    { responseType: 'blob' },
  ),
  updateArtifact: httpPatch<Artifact, OfArtifact<{ status: ArtifactStatus }>>(atArtifact, ({ status }) => ({ status })),
  /** Fails with 409 when the revision has moved on. */
  adoptArtifactVersion: httpPatch<Artifact, OfArtifact<{ adopted_version_id: string; expected_revision: number }>>(
    atArtifact,
    ({ adopted_version_id, expected_revision }) => ({ adopted_version_id, expected_revision }),
  ),
  publishArtifactVersion: httpPost<
    Artifact,
    OfArtifact<{ path: string; parent_version_id?: string; expected_revision: number }>
  >(
    (params) => `${atArtifact(params)}/versions`,
    ({ conversation_id: _id, ...version }) => version,
  ),

  responseStream: backendEvent('message.stream'),
  userCreated: backendEvent('message.userCreated'),
  statusChanged: backendEvent('message.statusChanged'),
  artifactStream: backendEvent('conversation.artifact'),
  turnCompleted: mappedBackendEvent('turn.completed', fromApiTurnCompleted),
  listChanged: mappedBackendEvent(
    'conversation.listChanged',
    ({ conversation, ...change }): ConversationListChange<Conversation> => ({
      ...change,
      conversation: conversation && fromApiConversation(conversation),
    }),
  ),

  getWorkspace,
  confirmation: {
    confirm: httpPost<unknown, OfCall<{ data: ConfirmationAnswer; always_allow?: boolean }>>(
      confirmPath,
      ({ msg_id, data, always_allow = false }) => ({ msg_id, data, always_allow }),
    ),
    list: httpGet<Confirmation[], In>(below('/confirmations')),
    remove: backendEvent('confirmation.remove'),
  },
  approval: {
    check: httpGet<unknown, In<{ action: string; command_type?: string }>>(
      (params) =>
        `${at(params)}/approvals/check${uriQuery({ action: params.action, command_type: params.command_type || undefined })}`,
    ),
  },
};
