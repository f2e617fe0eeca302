import { useTranslation } from 'react-i18next';
import type { MediaProfileDraft } from '../../../../common/records/media.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { Checkbox, Input, InputNumber, Select } from '../../../base/kit/index.ts';
import styles from './media.module.css';

const TEXT_FIELDS = ['createPath', 'editPath', 'queryPath', 'resultField', 'statusField'] as const;
const FLAGS = ['supportsReferenceImage', 'supportsReferenceVideo', 'supportsReferenceAudio'] as const;
const PROTOCOLS = [
  { value: 'openai', label: 'OpenAI Images' },
  { value: 'json', label: 'JSON' },
];
const PLACEHOLDERS = 'model prompt ratio size resolution duration generateAudio cameraFixed image images references';

interface Props {
  draft: MediaProfileDraft;
  onChange(changes: Partial<MediaProfileDraft>): void;
}

/** For a service that differs from its preset. */
export function InterfaceFields({ draft, onChange }: Props) {
  const { t } = useTranslation(undefined, { keyPrefix: 'settings.media' });
  const [least, most] = draft.durationRange;
  const seconds = { min: 1, precision: 0, suffix: t('secondsUnit') };

  return (
    <details className={styles.advanced}>
      <summary>{t('advanced')}</summary>
      <div className={styles.list}>
        <p className={styles.hint}>{t('advancedHint')}</p>
        <Field label={t('protocol')}>
          {(control) => (
            <Select
              {...control}
              options={PROTOCOLS}
              value={draft.protocol}
              onChange={(protocol) => onChange({ protocol })}
            />
          )}
        </Field>
        {TEXT_FIELDS.map((name) => (
          <Field key={name} label={t(name, { nsSeparator: false })}>
            {(control) => (
              <Input
                {...control}
                dir="ltr"
                value={draft[name]}
                onChange={({ target }) => onChange({ [name]: target.value })}
              />
            )}
          </Field>
        ))}
        {draft.kind === 'video' && (
          <Field label={t('durationRange')}>
            {(control) => (
              <div className={styles.line}>
                <InputNumber
                  {...control}
                  {...seconds}
                  value={least}
                  onChange={(value) => onChange({ durationRange: [value ?? 1, most] })}
                />
                –
                <InputNumber
                  {...seconds}
                  aria-label={t('durationRange')}
                  value={most}
                  onChange={(value) => onChange({ durationRange: [least, value ?? 1] })}
                />
              </div>
            )}
          </Field>
        )}
        <Field label={t('requestTemplate')} hint={PLACEHOLDERS.replace(/\w+/g, '{{$&}}')}>
          {(control) => (
            <Input.TextArea
              {...control}
              dir="ltr"
              className={styles.template}
              autoSize={{ minRows: 4, maxRows: 14 }}
              value={draft.requestTemplate}
              onChange={({ target }) => onChange({ requestTemplate: target.value })}
            />
          )}
        </Field>
        {FLAGS.slice(0, draft.kind === 'video' ? undefined : 1).map((name) => (
          <Checkbox key={name} checked={draft[name]} onChange={({ target }) => onChange({ [name]: target.checked })}>
            {t(name)}
          </Checkbox>
        ))}
      </div>
    </details>
  );
}
