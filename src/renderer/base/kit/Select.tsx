import { Select as KitSelect, type RefSelectProps, type SelectProps } from 'antd';
import type { KeyboardEvent, Ref } from 'react';

/** The kit chooses the touched option at Tab, and would then stay: what is typed next belongs to the next field. */
const LEADING_ON = {
  onKeyDownCapture({ key, nativeEvent }: KeyboardEvent) {
    if (key === 'Tab') nativeEvent.preventDefault = () => {};
  },
};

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
  return <KitSelect<Value> {...props} {...(props.mode ? MOVING_ON : LEADING_ON)} />;
}
