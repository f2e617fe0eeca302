import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textOfCell } from './cell.ts';

test('dates and numbers are written as their reader writes them, and for an unknown one beyond doubt', () => {
  const styles = ['m/d/yy', 'm/d/yy h:mm', 'dd/mm/yyyy', '#,##0'].map((numberFormat) => ({ numberFormat }));
  const write = (language?: string) =>
    [46_086, 46_086.5, 46_086, 1_234].map((v, s) => textOfCell({ v, s }, { name: '', sheets: [], styles }, language));
  assert.deepEqual(write('de-DE'), ['05.03.2026', '05.03.2026 12:00', '05/03/2026', '1.234']);
  assert.deepEqual(write('en-US'), ['3/5/2026', '3/5/2026 12:00', '05/03/2026', '1,234']);
  assert.deepEqual(write(), ['2026-03-05', '2026-03-05 12:00', '05/03/2026', '1,234']);
});
