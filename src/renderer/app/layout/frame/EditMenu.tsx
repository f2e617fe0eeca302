import { useEffect, useEffectEvent, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { FloatingSurface } from '../../../base/menus/FloatingSurface.tsx';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { moveFocus } from '../../../base/menus/popup-focus.ts';
import { insertText } from '../../../base/platform/clipboard.ts';

export interface EditTarget {
  x: number;
  y: number;
  /** Absent for text that can only be read. */
  field: HTMLElement | undefined;
  hasSelection: boolean;
}

/** Cut, copy and paste. A press in it leaves the focus and the selection where they are. */
export function EditMenu({ x, y, field, hasSelection, onClose }: EditTarget & { onClose(): void }) {
  const { t } = useTranslation();
  const id = useId();

  function close(): void {
    field?.focus();
    onClose();
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const menu = document.getElementById(id);
    if (!menu || event.key === 'Shift' || (event.key === 'Enter' && menu.contains(document.activeElement))) return;
    const hasMoved = moveFocus(menu, event);
    if (!hasMoved) close();
    if (!hasMoved && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
  });
  const dismiss = useEffectEvent(({ target }: Event) => {
    if (!(target instanceof Node && document.getElementById(id)?.contains(target))) onClose();
  });

  useEffect(() => {
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true };
    window.addEventListener('keydown', (event) => onKeyDown(event), options);
    for (const name of ['mousedown', 'wheel']) window.addEventListener(name, (event) => dismiss(event), options);
    return () => listening.abort();
  }, []);

  const item = (labelKey: string, isEnabled: boolean, action: () => void) => (
    <MenuItem
      disabled={!isEnabled}
      onClick={() => {
        close();
        action();
      }}
    >
      {t(labelKey)}
    </MenuItem>
  );

  return (
    <FloatingSurface id={id} x={x} y={y} role="menu" onMouseDown={(event) => event.preventDefault()}>
      {field && item('common.cut', hasSelection, () => document.execCommand('cut'))}
      {item('common.copy', hasSelection, () => document.execCommand('copy'))}
      {field && item('common.paste', true, () => void pasteInto(field).catch(toastFailure()))}
      {field && item('conversation.history.selectAll', true, () => document.execCommand('selectAll'))}
    </FloatingSurface>
  );
}

/** Sends a paste event first, since a composer also takes pictures. */
async function pasteInto(field: HTMLElement): Promise<void> {
  const clipboardData = new DataTransfer();
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      if (type === 'text/plain') clipboardData.setData(type, await (await item.getType(type)).text());
      if (type === 'image/png') clipboardData.items.add(new File([await item.getType(type)], 'image.png', { type }));
    }
  }
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true });
  if (field.dispatchEvent(paste)) insertText(clipboardData.getData('text/plain'));
}
