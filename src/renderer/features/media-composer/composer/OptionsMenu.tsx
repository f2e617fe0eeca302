import { SlidersHorizontal } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { MAX_IMAGE_COUNT, MEDIA_RATIOS, type MediaProfile } from '../../../../common/records/media.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { Checkbox, Slider } from '../../../base/kit/index.ts';
import { Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { clamp } from '../../../base/values/clamp.ts';
import { AUTO, changeMediaOptions, type MediaOptions, useMediaOptions } from '../draft.ts';
import styles from './composer.module.css';

const RESOLUTIONS = { image: [AUTO, '1K', '2K', '4K'], video: ['480P', '720P', '1080P'] };
const COUNTS = Array.from({ length: MAX_IMAGE_COUNT }, (_, index) => index + 1);
/** How many pictures the account's models make at once. */
const MAX_MANAGED_COUNT = 4;
const REFERENCE_MODES = { auto: 'smartReference', first_frame: 'firstFrame', first_last: 'firstLast' };

export function OptionsMenu({ profile: { kind, durationRange } }: { profile: MediaProfile }) {
  const { t } = useTranslation(undefined, { keyPrefix: 'settings.media' });
  const label = useTranslation().t('settings.nodes.parameters');
  const { commercial } = useAuth();
  const options = useMediaOptions(kind);
  const change = (changes: Partial<MediaOptions>) => changeMediaOptions(kind, changes);
  const duration = clamp(options.duration, ...durationRange);
  const name = (value: string) => (value === AUTO ? t('smart') : value);
  const seconds = t('secondsLabel', { count: duration });
  const summary = [
    name(options.ratio),
    options.resolution !== AUTO && options.resolution,
    kind === 'video' ? seconds : options.count > 1 && t('countLabel', { count: options.count }),
  ];

  return (
    <Popup
      kind="dialog"
      label={label}
      className={styles.options}
      renderTrigger={(trigger) => (
        <RuntimeSelectorPill
          {...trigger}
          testId="media-options"
          leading={<SlidersHorizontal aria-hidden />}
          label={summary.filter(Boolean).join(' · ')}
        />
      )}
    >
      {() => (
        <>
          <Choice
            label={t('ratio')}
            hint={options.ratio === AUTO ? t('smartRatioHint') : undefined}
            values={[AUTO, ...MEDIA_RATIOS]}
            name={name}
            value={options.ratio}
            onChange={(ratio) => change({ ratio })}
          />
          <Choice
            label={t('resolution')}
            values={RESOLUTIONS[kind]}
            name={name}
            value={options.resolution}
            onChange={(resolution) => change({ resolution })}
          />
          {kind === 'image' ? (
            <Choice
              label={t('count')}
              values={COUNTS}
              name={(count) => t('countLabel', { count })}
              isOffered={(count) => !commercial || count <= MAX_MANAGED_COUNT}
              value={options.count}
              onChange={(count) => change({ count })}
            />
          ) : (
            <>
              <Choice
                label={t('referenceMethod')}
                values={['auto', 'first_frame', 'first_last'] as const}
                name={(mode) => t(REFERENCE_MODES[mode])}
                value={options.referenceMode}
                onChange={(referenceMode) => change({ referenceMode })}
              />
              <fieldset>
                <legend>
                  {t('duration')} · {seconds}
                </legend>
                <Slider
                  ariaLabelForHandle={t('duration')}
                  min={durationRange[0]}
                  max={durationRange[1]}
                  value={duration}
                  onChange={(chosen) => change({ duration: chosen })}
                />
              </fieldset>
              <div className={styles.row}>
                <Checkbox
                  checked={options.generateAudio}
                  onChange={({ target }) => change({ generateAudio: target.checked })}
                >
                  {t('audio')}
                </Checkbox>
                <Checkbox
                  checked={!options.cameraFixed}
                  onChange={({ target }) => change({ cameraFixed: !target.checked })}
                >
                  {t('cameraAuto')}
                </Checkbox>
              </div>
            </>
          )}
        </>
      )}
    </Popup>
  );
}

interface ChoiceProps<Value> {
  label: string;
  hint?: string;
  values: readonly Value[];
  value: Value;
  name(value: Value): string;
  isOffered?(value: Value): boolean;
  onChange(value: Value): void;
}

function Choice<Value extends string | number>(props: ChoiceProps<Value>) {
  const { label, hint, values, value, name, isOffered = () => true, onChange } = props;
  const { t } = useTranslation();
  return (
    <fieldset>
      <legend title={hint}>{label}</legend>
      <div className={styles.choices}>
        {values.map((each) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === value}
            disabled={!isOffered(each)}
            title={isOffered(each) ? (each === AUTO ? hint : undefined) : t('settings.media.unsupportedParameters')}
            onClick={() => onChange(each)}
          >
            {name(each)}
          </button>
        ))}
      </div>
    </fieldset>
  );
}
