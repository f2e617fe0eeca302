import { type DropdownProps, Dropdown as KitDropdown } from 'antd';
import { createElement, useRef } from 'react';

/** Takes the keyboard as it opens and gives it back when an item is chosen. The kit's own leaves it on the hidden item. */
export function Dropdown({ menu, onOpenChange, ...props }: DropdownProps) {
  const opener = useRef(props.open ? document.activeElement : null);

  const watchedMenu: DropdownProps['menu'] = menu && {
    ...menu,
    onClick(info) {
      menu.onClick?.(info);
      // Unless the item has led the keyboard elsewhere. A dialog that it opens will return to the opener too.
      const isInMenu = document.activeElement?.closest('[role="menu"]');
      if (isInMenu && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
    },
    onKeyDown(event) {
      menu.onKeyDown?.(event);
      // Else the same key would press the opener, which has the focus by now.
      if (event.key === 'Enter') event.preventDefault();
    },
  };
  return createElement(KitDropdown, {
    autoFocus: true,
    ...props,
    menu: watchedMenu,
    onOpenChange(isOpen, info) {
      if (isOpen) opener.current = document.activeElement;
      onOpenChange?.(isOpen, info);
    },
  });
}
