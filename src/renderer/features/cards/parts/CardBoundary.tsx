import { Component, type PropsWithChildren, type ReactNode } from 'react';
import { i18n } from '../../../base/language/i18n.ts';
import { Note } from './marks.tsx';

type Props = PropsWithChildren<{ /** When it changes, the card is tried again. */ subject: unknown }>;

/** A stored row that cannot be drawn would otherwise shut its whole conversation, for good. */
export class CardBoundary extends Component<Props, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidUpdate({ subject }: Props): void {
    if (this.state.hasFailed && subject !== this.props.subject) this.setState({ hasFailed: false });
  }

  override render(): ReactNode {
    return this.state.hasFailed ? <Note tone="error">{i18n.t('messages.displayFailed')}</Note> : this.props.children;
  }
}
