import { type DropdownProps, Dropdown as KitDropdown } from 'antd';
import { createElement, useRef, useState } from 'react';

/**
 * Takes the keyboard as it opens and gives it back as it closes. The kit's own leaves it on the hidden menu. Imported by
 * this path: through the index it would weigh on every start.
 */
export function Dropdown({ menu, onOpenChange, ...props }: DropdownProps) {
  const [isShown, setShown] = useState(false);
  const opener = useRef(props.open ? findOpener() : undefined);

  function followFocus(isOpen: boolean): void {
    if (isOpen) opener.current = findOpener();
    if (isOpen || !opener.current) return;
    // Outside a menu, the chosen item has led the keyboard elsewhere. A dialog that it opens will return to the opener
    // too.
    if (document.activeElement?.closest('[role="menu"]')) opener.current.focus({ preventScroll: true });
  }

  return createElement(KitDropdown, {
    autoFocus: true,
    // While it fades, the kit would take Escape for it, and not for the dialog that was opened from it.
    transitionName: (props.open ?? isShown) ? undefined : '',
    ...props,
    menu: menu && {
      ...menu,
      onKeyDown(event) {
        menu.onKeyDown?.(event);
        // The same key would press the opener, which has the focus by now.
        if (event.key === 'Enter') event.preventDefault();
      },
    },
    onOpenChange(isOpen, info) {
      setShown(isOpen);
      followFocus(isOpen);
      onOpenChange?.(isOpen, info);
    },
  });
}

function findOpener(): HTMLElement | undefined {
  return document.activeElement instanceof HTMLElement ? document.activeElement : undefined;
}
