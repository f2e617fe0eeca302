import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { Button, notice } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { isCssWithheldStore } from '../../../base/theme/way-back.ts';

const NOTICE_KEY = 'withheld-css';
const NOTICE_SECONDS = 20;

/** Leads to the theme whose own CSS would have hidden the window. */
export function WithheldCssNotice() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const isWithheld = useStore(isCssWithheldStore);
  // The way to go there is another one on each page, and the notice would come back with it.
  const openThemes = useEffectEvent(() => {
    notice.close(NOTICE_KEY);
    void navigate('/settings/appearance');
  });
  useEffect(() => {
    if (!isWithheld) return;
    const title = t('settings.cssTheme.hidesWindow');
    const actions = <Button onClick={() => openThemes()}>{t('settings.appearancePanel')}</Button>;
    notice.warning({ key: NOTICE_KEY, title, actions, duration: NOTICE_SECONDS });
    return () => notice.close(NOTICE_KEY);
  }, [isWithheld, t]);
  return null;
}
