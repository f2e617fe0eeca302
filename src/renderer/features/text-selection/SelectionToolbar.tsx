import { ExternalLink, Globe, MessageSquarePlus } from 'lucide-react';
import type { MouseEvent, RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { FloatingSurface } from '../../base/menus/FloatingSurface.tsx';
import { MenuItem } from '../../base/menus/menu.tsx';
import { openExternalUrl } from '../../base/platform/external-link.ts';
import { addToSendBox, openBrowserTab } from '../../state/preview-tabs/operations.ts';
import { useTextSelection } from './use-text-selection.ts';

const GAP_PX = 8;

/** Offers what can be done with the text that is selected inside the container. */
export function SelectionToolbar({ container }: { container: RefObject<HTMLElement | null> }) {
  const { t } = useTranslation();
  const { selectedText, selectedUrl, selectionPosition, clearSelection } = useTextSelection(container);
  if (!selectedText || !selectionPosition) return null;

  // On the press, and cancelled: a click would come after the selection has gone.
  const onPress = (action: () => void) => (event: MouseEvent) => {
    event.preventDefault();
    action();
    clearSelection();
  };
  const openOutside = (url: string) =>
    openExternalUrl(url).catch((error: unknown) => console.error('[SelectionToolbar] Failed to open a link:', error));

  return (
    <FloatingSurface {...selectionPosition} flipGapPx={GAP_PX} role="menu" data-testid="selection-toolbar">
      <MenuItem icon={MessageSquarePlus} onMouseDown={onPress(() => addToSendBox(selectedText))}>
        {t('preview.addToChat')}
      </MenuItem>
      {selectedUrl && (
        <>
          <MenuItem icon={Globe} onMouseDown={onPress(() => openBrowserTab(selectedUrl))}>
            {t('common.openInBuiltinBrowser')}
          </MenuItem>
          <MenuItem icon={ExternalLink} onMouseDown={onPress(() => openOutside(selectedUrl))}>
            {t('common.openInSystemBrowser')}
          </MenuItem>
        </>
      )}
    </FloatingSurface>
  );
}
