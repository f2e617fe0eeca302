import { App, ConfigProvider } from 'antd';
import { LoaderCircle, LucideProvider } from 'lucide-react';
import { type ReactNode, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { getTextDirection } from '../language/direction.ts';
import { useKitLocale } from './config/locale.ts';
import { useKitTokens } from './config/tokens.ts';
import { connectHolders } from './feedback.ts';
import './config/adjustments.css';

const NO_WAVE = { disabled: true };
// The kit's own spinner becomes part of the button's name, and stays in it when the work ends at once.
const BUTTON = { autoInsertSpace: false, loadingIcon: <LoaderCircle size="1em" aria-hidden /> };
const MODAL = { mask: { blur: false } };
// In the title bar, whose middle is empty, and so clear of the page's own title.
const TOASTS = { maxCount: 10, top: 4 };
const NOTICE_TOP_PX = 48;

/** Gives the kit the page's theme, language and direction. It needs no other provider, so start-up screens use it too. */
export function UiConfigProvider({ children }: { children: ReactNode }) {
  const { language } = useTranslation().i18n;
  const direction = getTextDirection(language);
  return (
    <ConfigProvider
      theme={useKitTokens()}
      locale={useKitLocale(language)}
      direction={direction}
      wave={NO_WAVE}
      button={BUTTON}
      modal={MODAL}
    >
      <LucideProvider size={16} strokeWidth={1.75}>
        <App
          component={false}
          message={TOASTS}
          notification={{ top: NOTICE_TOP_PX, placement: direction === 'rtl' ? 'topLeft' : 'topRight' }}
        >
          <Holders />
          {children}
        </App>
      </LucideProvider>
    </ConfigProvider>
  );
}

/** Stands before the views, so that their first effects can already open a toast. */
function Holders() {
  const holders = App.useApp();
  useLayoutEffect(() => connectHolders(holders), [holders]);
  return null;
}
