import { clamp } from '../../../base/values/clamp.ts';

export const MIN_ZOOM_SCALE = 0.5;
export const MAX_ZOOM_SCALE = 5;

export interface View {
  scale: number;
  x: number;
  y: number;
}

/** The room for the picture, and the picture's width by its height where that is known. */
export interface Stage {
  width: number;
  height: number;
  aspect?: number;
}

/** The nearest view in which the scale is allowed and no edge of the picture has come into the stage. */
export function confineView(view: View, stage: Stage | undefined): View {
  const scale = clamp(view.scale, MIN_ZOOM_SCALE, MAX_ZOOM_SCALE);
  if (scale <= 1 || !stage?.width || !stage.height) return { scale, x: 0, y: 0 };
  const { width, height, aspect = width / height } = stage;
  const confine = (pan: number, fitted: number, room: number) => {
    const limit = (Math.min(room, fitted) * scale - room) / 2;
    return limit > 0 ? clamp(pan, -limit, limit) : 0;
  };
  return { scale, x: confine(view.x, height * aspect, width), y: confine(view.y, width / aspect, height) };
}
