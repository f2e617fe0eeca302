import { Select as KitSelect, type RefSelectProps, type SelectProps } from 'antd';
import type { KeyboardEvent, Ref } from 'react';

/**
 * Where several can be chosen, the kit takes Tab for a click on the option that was touched last, and so undoes the
 * choice. Kept from it, Tab moves on, which closes the list.
 */
const MOVING_ON = {
  onKeyDownCapture(event: KeyboardEvent) {
    if (event.key === 'Tab') event.stopPropagation();
  },
};

export function Select<Value>(props: SelectProps<Value> & { ref?: Ref<RefSelectProps> }) {
  return <KitSelect<Value> {...props} {...(props.mode && MOVING_ON)} />;
}
