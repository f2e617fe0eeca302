import { Popconfirm as KitPopconfirm, type PopconfirmProps } from 'antd';
import { useId, useRef } from 'react';

/** A question asked by key has the keyboard, and gives it back: the next Tab would lead past it. */
export function Popconfirm(props: PopconfirmProps) {
  const cancelId = useId();
  const opener = useRef<HTMLButtonElement>(null);

  function passKeyboard(isOpen: boolean): void {
    const { activeElement } = document;
    if (isOpen) {
      opener.current = activeElement instanceof HTMLButtonElement ? activeElement : null;
      if (opener.current) document.getElementById(cancelId)?.focus();
    } else if (activeElement?.closest('[role="tooltip"]')) opener.current?.focus();
  }

  return <KitPopconfirm {...props} cancelButtonProps={{ id: cancelId }} afterOpenChange={passKeyboard} />;
}
