import './chat-surface.css';

/** For the chat's column, which has 20 px of padding at both sides. */
export const CHAT_SURFACE_CONTAINER_CLASS = 'chat-surface-container';

const CHAT_SURFACE_FLUID_CLASS = 'chat-surface-fluid';

/** For whatever stands in that column, so that rows, bars and the composer share their edges. */
export function getChatSurfaceWidthClass(): string {
  return CHAT_SURFACE_FLUID_CLASS;
}
