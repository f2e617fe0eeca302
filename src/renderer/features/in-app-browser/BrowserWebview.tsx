import { clsx } from 'clsx';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { DesktopWebview } from './webview/DesktopWebview.tsx';
import { FramedWebview } from './webview/FramedWebview.tsx';
import type { BrowserWebviewProps } from './webview/props.ts';
import styles from './webview/webview.module.css';

/** A live web page. It fills its parent. */
export function BrowserWebview(props: BrowserWebviewProps) {
  return (
    <div className={clsx(styles.webview, props.className)} style={props.style}>
      {isDesktopApp() ? <DesktopWebview {...props} /> : <FramedWebview {...props} />}
    </div>
  );
}
