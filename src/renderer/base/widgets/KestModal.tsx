import { clsx } from 'clsx';
import { X } from 'lucide-react';
import {
  type CSSProperties,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { blurActiveElement, focusFirstField } from '../keyboard/focus.ts';
import { Button, Modal, type ModalProps } from '../kit/index.ts';
import { createOwnClicks } from '../kit/own-clicks.ts';
import { StepBack } from '../navigation/StepBack.tsx';
import { isDesktopApp } from '../platform/platform.ts';
import { useStore } from '../react/store.ts';
import { fontScaleStore } from '../theme/zoom.ts';
import buttonStyles from './IconButton.module.css';
import styles from './KestModal.module.css';
import { getModalStyle, type ModalSize } from './modal-size.ts';

interface Section {
  render?: () => ReactNode;
  className?: string;
  style?: CSSProperties;
}

interface HeaderOptions extends Section {
  title?: ReactNode;
  subtitle?: ReactNode;
  showClose?: boolean;
  closeIcon?: ReactNode;
}

interface FooterOptions extends Section {
  divider?: boolean;
}

type ContentStyle = Pick<
  CSSProperties,
  'background' | 'borderRadius' | 'padding' | 'overflow' | 'height' | 'minHeight' | 'maxHeight'
>;

type KitProps = Omit<ModalProps, 'open' | 'footer' | 'width' | 'styles' | 'classNames' | 'onOk' | 'onCancel'>;

export interface KestModalProps extends KitProps {
  visible: boolean;
  onOk?: () => void;
  onCancel?: () => void;
  /** "standard" pads the body and rules off the footer; "plain" leaves the body to its content. */
  variant?: 'standard' | 'plain';
  size?: ModalSize;
  header?: string | ReactElement | HeaderOptions;
  /** Left out: Cancel and Confirm. Null: none. */
  footer?: ReactElement | FooterOptions | null;
  contentStyle?: ContentStyle;
  showCustomClose?: boolean;
  unmountOnExit?: boolean;
}

export function KestModal({
  visible,
  variant = 'plain',
  size,
  header,
  footer,
  contentStyle = {},
  title,
  showCustomClose = true,
  unmountOnExit,
  wrapStyle,
  maskStyle,
  className,
  style = {},
  children,
  // The kit would take no Escape while something is saved, and the answer may never come.
  confirmLoading,
  ...kitProps
}: KestModalProps) {
  const titleId = useId();
  const zoom = useStore(fontScaleStore, (factor) => (isDesktopApp() ? factor : 1));
  const { height, minHeight, maxHeight, width, ...panelStyle } = getModalStyle(size, style, zoom);
  const { borderRadius = 16, padding, ...bodyStyle } = contentStyle;
  const isStandard = variant === 'standard';

  const frame = useRef<HTMLDivElement>(null);
  const [ownClicks] = useState(createOwnClicks);
  useLayoutEffect(() => {
    ownClicks.reset();
    // While it fades, its field would still take what is typed, and lose it.
    if (!visible && frame.current?.contains(document.activeElement)) blurActiveElement();
  }, [visible]);

  return (
    <>
      {visible && kitProps.onCancel && <StepBack onBack={kitProps.onCancel} />}
      <Modal
        centered
        {...kitProps}
        open={visible}
        destroyOnHidden={unmountOnExit}
        title={null}
        closable={false}
        footer={null}
        width={width}
        className={className}
        style={panelStyle}
        styles={{ wrapper: wrapStyle, mask: maskStyle, container: { padding: 0, borderRadius } }}
        // The kit names its dialog only by its own header, which is switched off.
        panelRef={(panel) => panel?.setAttribute('aria-labelledby', titleId)}
        wrapProps={ownClicks.wrapProps}
      >
        <div
          ref={frame}
          className={clsx(styles.frame, isStandard && styles.standard)}
          style={{ height, minHeight, maxHeight, borderRadius }}
        >
          <Header
            {...toHeaderOptions(header ?? { title, showClose: showCustomClose })}
            titleId={titleId}
            onClose={kitProps.onCancel}
          />
          <div
            ref={focusFirstField}
            className={styles.body}
            style={{ ...bodyStyle, padding: isStandard ? padding : undefined }}
          >
            {children}
          </div>
          {footer === undefined ? (
            <Footer render={() => <DefaultButtons {...kitProps} confirmLoading={confirmLoading} />} />
          ) : (
            toFooter(footer)
          )}
        </div>
      </Modal>
    </>
  );
}

function isElement(value: unknown): value is ReactElement {
  return isValidElement(value);
}

function toHeaderOptions(header: string | ReactElement | HeaderOptions): HeaderOptions {
  return typeof header === 'string' || isElement(header) ? { title: header, showClose: true } : header;
}

function toFooter(footer: ReactElement | FooterOptions | null): ReactNode {
  return footer === null || isElement(footer) ? footer : <Footer {...footer} />;
}

type HeaderProps = HeaderOptions & { titleId: string; onClose: KestModalProps['onCancel'] };

function Header({ render, title, subtitle, showClose, closeIcon, className, style, titleId, onClose }: HeaderProps) {
  const { t } = useTranslation();
  if (render) return render();
  if (!title && !showClose) return null;
  return (
    <header className={clsx(styles.header, className)} style={style}>
      <div className={styles.heading}>
        <h2 id={titleId} className={styles.title}>
          {title}
        </h2>
        {subtitle && <p className={styles.subtitle}>{subtitle}</p>}
      </div>
      {showClose && (
        <button type="button" className={buttonStyles.button} aria-label={t('common.close')} onClick={onClose}>
          {closeIcon ?? <X size={18} aria-hidden />}
        </button>
      )}
    </header>
  );
}

function Footer({ render, divider, className, style }: FooterOptions) {
  if (!render) return null;
  return (
    <footer className={clsx(styles.footer, divider && styles.divided, className)} style={style}>
      {render()}
    </footer>
  );
}

type DefaultButtonsProps = Pick<
  KestModalProps,
  'onOk' | 'onCancel' | 'okText' | 'cancelText' | 'okButtonProps' | 'cancelButtonProps' | 'confirmLoading'
>;

function DefaultButtons(props: DefaultButtonsProps) {
  const { t } = useTranslation();
  return (
    <div className={styles.buttons}>
      <Button onClick={props.onCancel} {...props.cancelButtonProps}>
        {props.cancelText ?? t('common.cancel')}
      </Button>
      <Button type="primary" loading={props.confirmLoading} onClick={props.onOk} {...props.okButtonProps}>
        {props.okText ?? t('common.confirm')}
      </Button>
    </div>
  );
}
