import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import type { ConfigOption } from '../../../common/records/config-option.ts';
import type { Confirmation, OwnTool } from '../../../common/records/confirmation.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { McpServerRef } from '../../../common/records/mcp.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { AgentLaunch } from '../../base/acp/service.ts';
import { createListeners } from '../../base/listeners.ts';
import type { LaunchableConversation } from '../../data/conversations/service.ts';
import type { Outcome } from './turn/outcome.ts';

/** On whose behalf a message is sent. "agent" is a turn without one, in which the agent went on by itself. */
export type Origin = 'user' | 'agent' | 'conversation' | 'schedule' | 'teammate' | 'channel';

export interface TurnEnd {
  conversationId: string;
  turnId: string;
  /** Where the message came from that began the turn. */
  origin: Origin;
  outcome: Outcome;
  /** The user wants the work to end. They don't when they say what to do instead, or start the agent anew. */
  isStop: boolean;
  /** The turn that has already begun for a message that this one did not take. Without it all is idle. */
  nextTurnId?: string;
}

/** A permission request or question; `answer` of the sessions service takes the confirmation's id. */
export interface TurnRequest {
  conversationId: string;
  turnId: string;
  confirmation: Confirmation;
}

export interface Question {
  /** For chat platforms, and for windows unless `tool` gives them words of their own. */
  title: string;
  input: Record<string, unknown>;
  tool?: OwnTool;
  values?: Record<'yes' | 'no', string>;
}

export interface Consent {
  /** The time zone in which the user has read the question. */
  timeZone?: string;
}

/** Tools of the backend without which the agent cannot do its job: every agent gets them, and none has to ask. */
export interface OwnTools {
  server: McpServerRef;
  names: readonly string[];
  /** More of the server's tools. These do ask, in the user's language. */
  askingNames?: readonly OwnTool[];
}

export interface Contribution {
  ownTools?: OwnTools;
  /** Read when the agent's session opens. */
  servers?: McpServerRef[];
  /** Follow the assistant's rules: kestrix gets them with every turn, other agents once in a session. */
  instructions?: string;
}

/** Is asked often and about every conversation, so it is cheap and has no effects. */
export type Contributor = (conversation: ApiConversation) => Contribution | undefined;

/** Work for which an agent calls its model: a turn, or, without a turn's id, a question on the side. */
export interface Work {
  launchable: LaunchableConversation;
  turnId?: string;
}

/** Stands between sessions and agents whose work somebody pays for. What it throws is the turn's error. */
export interface Warden {
  adaptLaunch(launchable: LaunchableConversation, getLaunch: () => AgentLaunch): AgentLaunch;
  /** Nothing leaves the choice to the agent. */
  listModels(launchable: LaunchableConversation): ConfigOption['options'] | undefined;
  /** Whether the agent says this to whoever set it up, and not to the user. */
  isAside(update: SessionUpdate): boolean;
  supervise<Result>(work: Work, run: () => Promise<Result>): Promise<Result>;
}

export type Doors = ReturnType<typeof createDoors>;

/** How drivers hear of turns and add to what an agent gets, without sessions knowing any of them. */
export function createDoors() {
  const contributors = new Set<Contributor>();
  const warden: Warden = {
    adaptLaunch: (_, getLaunch) => getLaunch(),
    listModels: () => undefined,
    isAside: () => false,
    supervise: (_, run) => run(),
  };

  function addContributor(contributor: Contributor): () => void {
    contributors.add(contributor);
    return () => void contributors.delete(contributor);
  }

  function gather(conversation: ApiConversation) {
    const contributions = [...contributors].flatMap((contribute) => contribute(conversation) ?? []);
    return {
      servers: contributions.flatMap(({ servers }) => servers ?? []),
      ownTools: contributions.flatMap(({ ownTools }) => ownTools ?? []),
      instructions: contributions.flatMap(({ instructions }) => instructions ?? []),
    };
  }

  return {
    addContributor,
    gather,
    warden,
    setWarden: (next: Warden) => void Object.assign(warden, next),
    turnEnds: createListeners<TurnEnd>('the end of a turn'),
    frames: createListeners<ResponseStreamEvent>('frames'),
    agentStops: createListeners<string>('the stop of an agent'),
    generalStops: createListeners<void>('the stop of all work'),
    requests: createListeners<TurnRequest>('requests'),
  };
}
