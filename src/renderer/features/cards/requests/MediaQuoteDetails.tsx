import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import card from '../parts/card.module.css';
import { FactList } from './FactList.tsx';
import styles from './requests.module.css';

/** What a picture or a video will cost, before it is made. */
export function MediaQuoteDetails({ quote = {} }: { quote?: Record<string, unknown> }) {
  const { t } = useTranslation();
  const { model_name, model, count, credits, size, ratio, duration, reference_versions, prompt } = quote;
  const extras = {
    size,
    ratio,
    duration: duration && `${duration} ${t('conversation.mediaQuote.seconds')}`,
    references: Array.isArray(reference_versions) && reference_versions.length,
  };
  const pairs = [
    ...Object.entries({ model: model_name ?? model, count, credits }),
    ...Object.entries(extras).filter(([, value]) => value),
  ];
  return (
    <>
      <FactList
        facts={pairs.map(([name, value]) => ({
          label: t(`conversation.mediaQuote.${name}`),
          content: String(value ?? ''),
        }))}
      />
      {typeof prompt === 'string' && (
        <p className={clsx(card.secondary, styles.prompt)} dir="auto">
          {prompt}
        </p>
      )}
    </>
  );
}
