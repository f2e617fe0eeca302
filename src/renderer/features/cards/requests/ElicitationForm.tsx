import { clsx } from 'clsx';
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ElicitationAnswer } from '../../../../common/records/confirmation.ts';
import { Input, InputNumber, Select } from '../../../base/kit/index.ts';
import { takeLeft } from '../../../base/platform/written-store.ts';
import card from '../parts/card.module.css';
import { Note } from '../parts/marks.tsx';
import { AnswerForm } from './AnswerForm.tsx';
import { createBegunAnswer } from './begun-answer.ts';
import {
  type ElicitationField,
  type ElicitationSchemaResult,
  type FieldValue,
  type FormValues,
  isFilled,
  isValidValue,
  toElicitationContent,
  validateElicitationValues,
} from './elicitation.ts';
import styles from './requests.module.css';
import { useAnswer } from './use-answer.ts';

// Any field may ask for a password, whatever it is called.
const useFormValues = createBegunAnswer<FormValues>(new Map());
// A former release wrote them down.
takeLeft('orvel.form-answers');

interface ElicitationFormProps {
  form: ElicitationSchemaResult;
  requestKey: string;
  call: { conversation_id: string; call_id: string; msg_id: string };
}

export function ElicitationForm({ form: { message, fields, supported }, requestKey, call }: ElicitationFormProps) {
  const { t } = useTranslation();
  const [values, setValues] = useFormValues(call.call_id);
  const answer = useAnswer(requestKey);
  const send = (elicitation: ElicitationAnswer) =>
    ipcBridge.conversation.confirmation.confirm.invoke({ ...call, data: { elicitation } });

  return (
    <AnswerForm
      testId="elicitation-form"
      answer={answer}
      canSubmit={supported && validateElicitationValues(fields, values)}
      submit={{
        label: t('conversation.elicitation.submit'),
        outcome: t('conversation.elicitation.accepted'),
        send: () => send({ action: 'accept', content: toElicitationContent(values) }),
      }}
      decline={{
        label: t('conversation.elicitation.decline'),
        outcome: t('conversation.elicitation.declined'),
        send: () => send({ action: 'decline' }),
      }}
    >
      <p className={card.title}>
        <bdi>{message ?? t('conversation.elicitation.title')}</bdi>
      </p>
      {!supported && <Note tone="warning">{t('conversation.elicitation.unsupported')}</Note>}
      {fields.map((field) => (
        <FormField
          key={field.name}
          field={field}
          value={values.get(field.name)}
          disabled={answer.isLocked}
          onChange={(value) => {
            const others = [...values].filter(([name]) => name !== field.name);
            setValues(new Map(value === undefined ? others : [...others, [field.name, value]]));
          }}
        />
      ))}
    </AnswerForm>
  );
}

interface FieldProps {
  field: ElicitationField;
  value: FieldValue | undefined;
  disabled: boolean;
  onChange(value: FieldValue | undefined): void;
}

function FormField(props: FieldProps) {
  const id = useId();
  const { label, required, description } = props.field;
  return (
    <div className={clsx(card.stack, styles.field)}>
      <label htmlFor={id} className={card.text}>
        <bdi>{label}</bdi>
        {required && (
          <span className={styles.required} aria-hidden>
            {' *'}
          </span>
        )}
      </label>
      <FieldInput id={id} {...props} />
      {description && (
        <p id={`${id}-help`} className={card.secondary}>
          <bdi>{description}</bdi>
        </p>
      )}
    </div>
  );
}

function FieldInput({ id, field, value, disabled, onChange }: FieldProps & { id: string }) {
  const { t } = useTranslation();
  const shared = {
    id,
    disabled,
    className: styles.input,
    status: isFilled(value) && !isValidValue(field, value) ? ('error' as const) : undefined,
    'aria-required': field.required,
    'aria-describedby': field.description && `${id}-help`,
  };
  const choices = field.enum ?? (field.type === 'boolean' ? [true, false] : undefined);
  if (choices) {
    const labelOf = (choice: FieldValue) =>
      field.enum ? String(choice) : t(`conversation.elicitation.${choice ? 'yes' : 'no'}`);
    // Chosen by place, so that a number or a flag is sent as what it is.
    return (
      <Select<number | undefined>
        {...shared}
        allowClear={!field.required}
        options={choices.map((choice, index) => ({ value: index, label: labelOf(choice) }))}
        value={value === undefined ? undefined : choices.indexOf(value)}
        onChange={(index) => onChange(index === undefined ? undefined : choices[index])}
      />
    );
  }
  if (field.type === 'string') {
    return (
      <Input
        {...shared}
        dir="auto"
        // The browser would write it into its profile.
        autoComplete="off"
        maxLength={field.maxLength}
        value={String(value ?? '')}
        onChange={({ target }) => onChange(target.value)}
      />
    );
  }
  return (
    <InputNumber
      {...shared}
      min={field.minimum}
      max={field.maximum}
      value={typeof value === 'number' ? value : null}
      onChange={(number) => onChange(number ?? undefined)}
    />
  );
}
