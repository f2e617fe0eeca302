/*
 * Renders the controls that say when a task runs. The caller holds the choice, and each control
 * reports a complete new one built from the old one and its change. Until something is chosen, a
 * single frequency select shows the wording of the schedule that is kept. After that, the
 * frequency and, for a custom one, the pattern decide which fields appear. Times pass through
 * `TimeField`, which splits them into two selects, and the resulting cron expression is previewed
 * below.
 */
import type { TFunction } from 'i18next';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getLocalTimeZone } from '../../../../common/time-zone.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { Input, type SelectProps } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import styles from './editor.module.css';
import {
  type CustomScheduleForm,
  createDefaultScheduleForm,
  FREQUENCIES,
  HOUR_INTERVALS,
  MINUTE_INTERVALS,
  MONTH_DAYS,
  readScheduleChoice,
  type ScheduleChoice,
  type SchedulePreset,
  toCronExpression,
  WEEKDAY_OPTIONS,
} from './expressions.ts';

/**
 * Each pair holds the stored mode and the translation key of its label, in the order of the menu.
 * `as const` keeps the modes as literal types, so a pick fits the form's `mode` without a cast.
 */
const PATTERNS = [
  ['interval', 'cron.page.custom.interval'],
  ['daily', 'cron.page.freq.daily'],
  ['weekly', 'cron.page.freq.weekly'],
  ['monthly', 'cron.page.custom.monthly'],
  ['advanced', 'cron.page.custom.advanced'],
] as const;
/**
 * Each value is also the end of its translation key, so a new unit needs a text of the same name.
 */
const UNITS = ['minutes', 'hours'] as const;
/**
 * Runs from "00" to "23", and the minutes below from "00" to "59". Both are built once, when the
 * module loads.
 */
const HOURS = listTwoDigitOptions(24);
const MINUTES = listTwoDigitOptions(60);

interface ScheduleFieldsProps {
  value: ScheduleChoice | undefined;
  /** Says what is kept while nothing is chosen. */
  keptWording?: string;
  /**
   * Shown only beside the advanced pattern, the one place where an expression is typed by hand.
   */
  expressionError?: string;
  onChange(value: ScheduleChoice): void;
  /** What stands beside a time. */
  children?: ReactNode;
}

export function ScheduleFields({ value, keptWording, ...props }: ScheduleFieldsProps) {
  const { t } = useTranslation();
  // The first pick starts from the choice that an empty expression gives, with the picked
  // frequency put over it. The caller then passes a value, and from that point this branch takes
  // over.
  if (value) return <ChosenSchedule {...props} value={value} />;
  return (
    <Field label={t('cron.page.form.frequency')} hint={t('cron.page.customCronWarning')}>
      {(control) => (
        <KestSelect<SchedulePreset['frequency']>
          {...control}
          placeholder={keptWording}
          options={listFrequencies(t)}
          onChange={(frequency) => props.onChange({ ...readScheduleChoice(''), frequency })}
        />
      )}
    </Field>
  );
}

function ChosenSchedule({
  value,
  expressionError,
  onChange,
  children,
}: Omit<ScheduleFieldsProps, 'keptWording'> & { value: ScheduleChoice }) {
  const { t, i18n } = useTranslation();
  const { frequency, custom } = value;
  // The custom part exists for the other frequencies too, so the pattern is taken from it only
  // when the frequency is custom. Otherwise all the pattern fields stay away.
  const pattern = frequency === 'custom' ? custom.mode : undefined;
  const change = (changes: Partial<ScheduleChoice>) => onChange({ ...value, ...changes });
  // Merges on both levels, so changing the day of the month from 15 to 20 keeps the custom time as
  // well as everything outside the custom part.
  const changeCustom = (changes: Partial<CustomScheduleForm>) => change({ custom: { ...custom, ...changes } });
  const days = WEEKDAY_OPTIONS.map(({ value, name }) => ({ value, label: t(`cron.page.weekday.${name}`) }));
  const numbers = (list: number[]) => list.map((value) => ({ value, label: formatNumber(value, i18n.language) }));

  // A new frequency resets the custom part but keeps the time and weekday, so daily at 09:05
  // becomes weekly at 09:05. A new unit sets the interval to 5 minutes or 1 hour, as each unit has
  // its own list of numbers. Removing the last of several weekdays is ignored, which keeps at
  // least one chosen. The advanced pattern has no preview, since its input already shows the
  // expression.
  return (
    <>
      <div className={styles.columns}>
        <Choice
          label={t('cron.page.form.frequency')}
          value={frequency}
          options={listFrequencies(t)}
          onChange={(frequency) => change({ frequency, custom: createDefaultScheduleForm() })}
        />
        {frequency === 'weekly' && (
          <Choice
            label={t('cron.page.custom.weekdays')}
            value={value.weekday}
            options={days}
            onChange={(weekday) => change({ weekday })}
          />
        )}
        {['daily', 'weekdays', 'weekly'].includes(frequency) && (
          <>
            <TimeField value={value.time} onChange={(time) => change({ time })} />
            {children}
          </>
        )}
        {pattern && (
          <Choice
            label={t('cron.page.custom.modeLabel')}
            value={pattern}
            options={PATTERNS.map(([value, key]) => ({ value, label: t(key) }))}
            onChange={(mode) => changeCustom({ mode })}
          />
        )}
      </div>
      {pattern && (
        <div className={styles.columns}>
          {pattern === 'interval' && (
            <>
              <Choice
                label={t('cron.page.custom.every')}
                value={custom.interval}
                options={numbers(custom.intervalUnit === 'minutes' ? MINUTE_INTERVALS : HOUR_INTERVALS)}
                onChange={(interval) => changeCustom({ interval })}
              />
              <Choice
                label={t('cron.page.custom.unit')}
                value={custom.intervalUnit}
                options={UNITS.map((value) => ({ value, label: t(`cron.page.custom.${value}`) }))}
                onChange={(intervalUnit) =>
                  changeCustom({ intervalUnit, interval: intervalUnit === 'minutes' ? 5 : 1 })
                }
              />
            </>
          )}
          {pattern === 'weekly' && (
            <Field label={t('cron.page.custom.weekdays')}>
              {(control) => (
                <KestSelect<string[]>
                  {...control}
                  mode="multiple"
                  value={custom.weekdays}
                  options={days}
                  onChange={(weekdays) => weekdays.length > 0 && changeCustom({ weekdays })}
                />
              )}
            </Field>
          )}
          {pattern === 'monthly' && (
            <Choice
              label={t('cron.page.custom.monthDay')}
              value={custom.monthDay}
              options={numbers(MONTH_DAYS)}
              onChange={(monthDay) => changeCustom({ monthDay })}
            />
          )}
          {['daily', 'weekly', 'monthly'].includes(pattern) && (
            <TimeField value={custom.time} onChange={(time) => changeCustom({ time })} />
          )}
          {pattern === 'advanced' && (
            <Field label={t('cron.page.form.cronExpr')} error={expressionError}>
              {(control) => (
                <Input
                  {...control}
                  dir="ltr"
                  className={styles.code}
                  placeholder="0 9 * * MON-FRI"
                  value={custom.advancedExpression}
                  onChange={({ target }) => changeCustom({ advancedExpression: target.value })}
                />
              )}
            </Field>
          )}
          {children}
        </div>
      )}
      {pattern && pattern !== 'advanced' && (
        <p className={styles.note}>
          {t('cron.page.custom.preview')}:{' '}
          <code dir="ltr" className={styles.code}>
            {toCronExpression(value)}
          </code>
        </p>
      )}
    </>
  );
}

interface ChoiceProps<Value> {
  label: string;
  value: Value;
  options: { value: Value; label: string }[];
  onChange(value: Value): void;
}

/**
 * The caller's props are spread after those of the field, so they win where both set the same one.
 * The search looks at the translated label, not at the stored value.
 */
function Choice<Value extends string | number>({ label, ...select }: ChoiceProps<Value>) {
  return (
    <Field label={label}>
      {(control) => <KestSelect<Value> {...control} {...select} showSearch={{ optionFilterProp: 'label' }} />}
    </Field>
  );
}

/** For a task whose times are meant in another zone than the person's own. */
export function TimeZoneField(props: { foreign: string; value?: string; onChange(value?: string): void }) {
  const { t } = useTranslation();
  // An undefined zone stands for the person's own. It is shown as that zone, and picking it
  // reports undefined again, so only the foreign zone is ever reported by name.
  const own = getLocalTimeZone();
  return (
    <Choice
      label={t('cron.page.custom.timeZone')}
      value={props.value ?? own}
      options={[props.foreign, own].map((value) => ({ value, label: value }))}
      onChange={(zone) => props.onChange(zone === own ? undefined : zone)}
    />
  );
}

/** Not the browser's time input, which has twelve hours in some languages. */
function TimeField({ value, onChange }: { value: string; onChange(time: string): void }) {
  const { t } = useTranslation();
  // Expects two padded halves, as the options are padded too. From "09:05", choosing the minute
  // "30" reports "09:30", with the hour passed on unchanged.
  const [hour, minute] = value.split(':');
  return (
    <Field label={t('cron.page.custom.time')}>
      {({ id }) => (
        <div className={styles.time} dir="ltr">
          <TwoDigits id={id} value={hour} options={HOURS} onChange={(chosen) => onChange(`${chosen}:${minute}`)} />
          :
          <TwoDigits
            aria-label={t('cron.page.custom.minutes')}
            value={minute}
            options={MINUTES}
            onChange={(chosen) => onChange(`${hour}:${chosen}`)}
          />
        </div>
      )}
    </Field>
  );
}

/** What was typed counts also when the person goes on with the mouse. */
function TwoDigits({ options = [], onChange, ...select }: SelectProps<string>) {
  const [typed, setTyped] = useState('');
  // Typing "7" finds "07", while "75" finds nothing, and leaving the field then changes nothing.
  // The check for typed text matters because an empty string would be padded to "00" and set on
  // every blur.
  const found = options.find(({ value }) => typed && value === typed.trim().padStart(2, '0'));
  return (
    <KestSelect<string>
      {...select}
      showSearch={{ onSearch: setTyped }}
      options={options}
      onChange={(chosen, option) => {
        // Cleared so that the later blur does not undo the pick: after typing "1" and choosing
        // "15", the leftover text would otherwise set "01".
        setTyped('');
        onChange?.(chosen, option);
      }}
      onBlur={() => found && onChange?.(String(found.value), found)}
    />
  );
}

/**
 * Called during render and not once per module, because the labels depend on the current language.
 */
function listFrequencies(t: TFunction) {
  return FREQUENCIES.map((value) => ({ value, label: t(`cron.page.freq.${value}`) }));
}

function listTwoDigitOptions(length: number) {
  return Array.from({ length }, (_, number) => ({ value: String(number).padStart(2, '0') }));
}
