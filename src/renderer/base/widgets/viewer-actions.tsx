/*
 * Replaces the toolbar of the kit's image preview with the shared viewer bar. The preview hands
 * its handlers to `actionsRender`, and each table entry is paired with the handler of the same
 * name; `onClose` goes separately to the bar's back control.
 */
import { RotateCcw, RotateCw, Scan, ZoomIn, ZoomOut } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ViewerTools } from './ViewerTools.tsx';

/**
 * The order here is the order of the buttons. `as const` keeps the names literal, so `Actions`
 * demands a handler for each entry added.
 */
const ACTIONS = [
  { name: 'onZoomIn', icon: ZoomIn, labelKey: 'preview.zoomIn' },
  { name: 'onZoomOut', icon: ZoomOut, labelKey: 'preview.zoomOut' },
  { name: 'onReset', icon: Scan, labelKey: 'preview.zoomReset' },
  { name: 'onRotateLeft', icon: RotateCcw, labelKey: 'preview.rotateLeft' },
  { name: 'onRotateRight', icon: RotateCw, labelKey: 'preview.rotateRight' },
] as const;

type Actions = Record<(typeof ACTIONS)[number]['name'] | 'onClose', () => void>;

/** The `preview` of the kit's `Image`, with our own bar in place of the stock one. */
export const VIEWER_OPTIONS = {
  actionsRender: (_stock: unknown, { actions }: { actions: Actions }) => <ViewerActions actions={actions} />,
};

function ViewerActions({ actions }: { actions: Actions }) {
  const { t } = useTranslation();
  return (
    <ViewerTools
      onClose={actions.onClose}
      tools={ACTIONS.map(({ name, icon, labelKey }) => [icon, t(labelKey), actions[name]])}
    />
  );
}
