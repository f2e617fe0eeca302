import { Button, notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { changePreview } from './store.ts';
import type { PreviewTab } from './tab.ts';
import { getTab } from './tabs/change.ts';

const KEY = 'offered-tab';
const SECONDS = 20;

/** For a tab that waits behind a chat in which somebody is writing. */
export function offerTab({ id, title }: PreviewTab): void {
  function show(): void {
    notice.close(KEY);
    if (getTab(id)) changePreview({ isOpen: true, activeTabId: id });
  }
  const actions = <Button onClick={show}>{i18n.t('preview.openInPanelTooltip')}</Button>;
  notice.info({ key: KEY, title: <bdi>{title}</bdi>, actions, duration: SECONDS });
}
