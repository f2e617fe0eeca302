import type { RunningServices } from '../../running/start.ts';
import type { ChannelStore } from './store.ts';

export type ChannelParts = Pick<
  RunningServices,
  'assistants' | 'broadcast' | 'conversations' | 'messages' | 'providers' | 'secrets' | 'sessions'
>;

export interface ChannelContext extends ChannelParts {
  store: ChannelStore;
  /** Fires when the backend stops. */
  stopping: AbortSignal;
}
