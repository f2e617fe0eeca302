import { clsx } from 'clsx';
import { Search, X } from 'lucide-react';
import type { ComponentProps, CSSProperties, ReactNode, Ref } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from './IconButton.tsx';
import styles from './KestSearchInput.module.css';

interface SearchFieldProps {
  value: string;
  onChange(text: string): void;
  placeholder?: string;
  className?: string;
  style?: CSSProperties;
  autoFocus?: boolean;
  disabled?: boolean;
  wrapTestId?: string;
  inputProps?: ComponentProps<'input'>;
  'data-testid'?: string;
  ref?: Ref<HTMLInputElement>;
}

interface KestSearchInputProps extends SearchFieldProps {
  allowClear?: boolean;
  onClear?(): void;
}

export function KestSearchInput({ allowClear = true, onClear, ...field }: KestSearchInputProps) {
  const { t } = useTranslation();
  return (
    <SearchField {...field} iconSize={14}>
      {allowClear && field.value !== '' && (
        <IconButton
          icon={X}
          size="small"
          label={t('common.clear')}
          tooltip={null}
          tabIndex={-1}
          disabled={field.disabled}
          // The keyboard stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => (onClear ? onClear() : field.onChange(''))}
        />
      )}
    </SearchField>
  );
}

/** The compact form, for the top of a menu. */
export function KestInlineSearchInput({ className, ...field }: SearchFieldProps) {
  return <SearchField {...field} className={clsx(styles.inline, className)} iconSize={13} />;
}

function SearchField({
  onChange,
  className,
  style,
  wrapTestId,
  inputProps,
  iconSize,
  children,
  ...input
}: SearchFieldProps & { iconSize: number; children?: ReactNode }) {
  return (
    <label className={clsx(styles.field, className)} style={style} data-testid={wrapTestId}>
      <Search size={iconSize} aria-hidden />
      <input
        type="text"
        aria-label={input.placeholder}
        autoComplete="off"
        spellCheck={false}
        {...inputProps}
        {...input}
        className={clsx(styles.input, inputProps?.className)}
        onChange={(event) => onChange(event.target.value)}
      />
      {children}
    </label>
  );
}
