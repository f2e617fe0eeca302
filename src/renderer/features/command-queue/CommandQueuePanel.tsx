import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import type { CommandQueuePanelProps } from './panel/props.ts';

const DraftBox = lazyView(() => import('./panel/DraftBox.tsx'), 'DraftBox');

/** The "Draft box" above the composer; nothing while the queue is empty. */
export function CommandQueuePanel(props: CommandQueuePanelProps) {
  return <LazyBoundary>{props.queue.items.length > 0 && <DraftBox {...props} />}</LazyBoundary>;
}
