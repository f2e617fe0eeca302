import { parseUrl } from '../../../../common/values.ts';

const BROWSER_ZOOM_MIN = 0.75;
const BROWSER_ZOOM_MAX = 1.5;
const ZOOM_STEP = 0.08;
const PRESENTATION_PORTS = ['18791', '18888', '19000'];

/** Presentations that are served on this machine have a fixed width; other pages fit themselves. */
export function isZoomableLocalPage(address: string): boolean {
  const { hostname = '', port = '' } = parseUrl(address) ?? {};
  return ['127.0.0.1', 'localhost'].includes(hostname) && PRESENTATION_PORTS.includes(port);
}

export function limitZoom(factor: number): number {
  return Math.min(BROWSER_ZOOM_MAX, Math.max(BROWSER_ZOOM_MIN, Math.round(factor * 100) / 100));
}

export function stepZoom(factor: number, wheelDelta: number): number {
  return limitZoom(factor + (wheelDelta < 0 ? ZOOM_STEP : -ZOOM_STEP));
}
