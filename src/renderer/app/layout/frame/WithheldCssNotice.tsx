import { useEffect } from 'react';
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
  useEffect(() => {
    if (!isWithheld) return;
    const title = t('settings.cssTheme.hidesWindow');
    const openThemes = (
      <Button
        onClick={() => {
          notice.close(NOTICE_KEY);
          void navigate('/settings/appearance');
        }}
      >
        {t('settings.appearancePanel')}
      </Button>
    );
    notice.warning({ key: NOTICE_KEY, title, actions: openThemes, duration: NOTICE_SECONDS });
    return () => notice.close(NOTICE_KEY);
  }, [isWithheld, t, navigate]);
  return null;
}
