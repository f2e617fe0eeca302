/*
 * Lays out the channel settings: numbered hints on top, then cards for the live built-in
 * platforms, an announcement for WeCom, and cards for extensions. The statuses and actions come
 * from one `useChannelStatuses` call here and are handed down, so the cards work from the same
 * data.
 */
import { CircleCheck } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Section } from '../../base/forms/Section.tsx';
import { formatNumber } from '../../base/language/format.ts';
import { ChannelLogo } from './ChannelLogo.tsx';
import { BuiltinCard } from './cards/BuiltinCard.tsx';
import { ChannelCard } from './cards/ChannelCard.tsx';
import { ExtensionCard } from './cards/ExtensionCard.tsx';
import { useChannelStatuses } from './cards/statuses.ts';
import styles from './channels.module.css';
import { BUILTIN_CHANNELS, LIVE_PLATFORMS } from './platforms.ts';

/**
 * The order counts, as each hint is numbered by its place: index 0 is shown as 1, in the digits of
 * the current language.
 */
const HINTS = ['settings.channels.selectFirst', 'settings.channels.enableAfterConfig'];

/** One card for each chat platform. It leaves the scrolling to the page around it. */
export function ChannelModalContent() {
  const { t, i18n } = useTranslation();
  const { statuses, actions } = useChannelStatuses();
  // A status whose type is no key of BUILTIN_CHANNELS is taken for an extension. They are sorted
  // by name under the rules of the current language, so their order does not depend on how the
  // statuses arrived.
  const extensions = Object.values(statuses)
    .filter(({ type }) => !Object.hasOwn(BUILTIN_CHANNELS, type))
    .sort((a, b) => a.name.localeCompare(b.name, i18n.language));
  // Used both as the card's title and inside its sentence. That card gets neither status nor
  // actions.
  const wecomTitle = t('settings.channels.wecomTitle');

  return (
    <Section title={t('settings.channels.title')} description={t('settings.webui.featureChannelsDesc')}>
      <div className={styles.hints}>
        {HINTS.map((key, index) => (
          <p key={key} className={styles.line}>
            <span className={styles.number}>{formatNumber(index + 1, i18n.language)}</span>
            <CircleCheck size={14} aria-hidden />
            {t(key)}
          </p>
        ))}
      </div>
      <div className={styles.cards}>
        {LIVE_PLATFORMS.map((platform) => (
          <BuiltinCard key={platform} platform={platform} status={statuses[platform]} actions={actions} />
        ))}
        <ChannelCard title={wecomTitle} logo={<ChannelLogo id="wecom" />}>
          <p className={styles.quiet}>{t('settings.channels.comingSoonDesc', { channel: wecomTitle })}</p>
        </ChannelCard>
        {extensions.map((status) => (
          <ExtensionCard key={status.type} status={status} actions={actions} />
        ))}
      </div>
    </Section>
  );
}
