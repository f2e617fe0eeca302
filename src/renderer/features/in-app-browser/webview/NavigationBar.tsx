import { ArrowLeft, ArrowRight, RotateCw } from 'lucide-react';
import {
  type ComponentRef,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { withHttpScheme } from '../address.ts';
import type { BrowserWebviewProps } from './props.ts';
import styles from './webview.module.css';

interface NavigationBarProps extends Pick<BrowserWebviewProps, 'resolveUrlInput' | 'takesAddress'> {
  address: string;
  isLoading: boolean;
  /** Missing where a page's history is out of reach. */
  history?: { canGoBack: boolean; canGoForward: boolean; go(step: -1 | 1): void };
  /** Stands before the address. */
  children?: ReactNode;
  onNavigate(address: string): void;
  onReload(): void;
}

export function NavigationBar(props: NavigationBarProps) {
  const { address, history, resolveUrlInput = withHttpScheme } = props;
  const { t } = useTranslation();
  /** While it is being typed, no page that arrives takes its place. Once the field was left, the next one does. */
  const [typed, setTyped] = useState<{ text: string; leftAt?: string }>();
  if (typed?.leftAt !== undefined && typed.leftAt !== address) setTyped(undefined);
  const text = typed?.text ?? address;
  const field = useRef<ComponentRef<typeof Input>>(null);
  useEffect(() => {
    if (props.takesAddress) field.current?.focus();
  }, [props.takesAddress]);
  useEffect(() => {
    // A new value has dropped the selection, and the first key would be added to the address.
    const input = field.current?.input;
    if (input && input === document.activeElement && input.value === address) input.select();
  }, [address]);

  function submit(event: FormEvent): void {
    event.preventDefault();
    const wanted = text.trim() && resolveUrlInput(text.trim());
    if (!wanted) return;
    setTyped(undefined);
    // The next click selects the address again, and what is typed meanwhile is no part of it.
    field.current?.blur();
    props.onNavigate(wanted);
  }

  function leaveByEscape(event: KeyboardEvent<HTMLInputElement>): void {
    if (event.key !== 'Escape') return;
    setTyped(undefined);
    event.currentTarget.blur();
  }

  return (
    <form className={styles.bar} onSubmit={submit}>
      {history && (
        <>
          <IconButton
            icon={ArrowLeft}
            isMirrored
            label={t('common.historyBack')}
            disabled={!history.canGoBack}
            onClick={() => history.go(-1)}
          />
          <IconButton
            icon={ArrowRight}
            isMirrored
            label={t('common.forward')}
            disabled={!history.canGoForward}
            onClick={() => history.go(1)}
          />
        </>
      )}
      <IconButton
        icon={RotateCw}
        label={t('common.refresh')}
        className={styles.reload}
        data-loading={props.isLoading || undefined}
        onClick={props.onReload}
      />
      {props.children}
      <Input
        ref={field}
        className={styles.address}
        variant="filled"
        dir={text ? 'ltr' : undefined}
        spellCheck={false}
        aria-label={t('preview.browser.addressPlaceholder')}
        placeholder={t('preview.browser.addressPlaceholder')}
        value={text}
        onChange={(event) => setTyped({ text: event.target.value })}
        onFocus={(event) => event.target.select()}
        onBlur={() => setTyped((now) => now && { ...now, leftAt: address })}
        onKeyDown={leaveByEscape}
      />
    </form>
  );
}
