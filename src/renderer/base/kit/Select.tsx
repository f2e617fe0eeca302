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

/**
 * Where a browser translates the page, other elements take the place of its texts, and the kit, which changes them,
 * would go on showing the former choice or fail. What is chosen stays as it was written; the list is translated.
 */
export function Select<Value>(props: SelectProps<Value> & { ref?: Ref<RefSelectProps> }) {
  return (
    <div translate="no" style={{ display: 'contents' }}>
      <KitSelect<Value> {...props} {...(props.mode ? MOVING_ON : LEADING_ON)} />
    </div>
  );
}
