import { Eye, EyeOff } from 'lucide-react';
import { type ComponentProps, type FocusEvent, type SyntheticEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../kit/index.ts';
import { IconButton } from './IconButton.tsx';
import { maskText, readMaskedEdit } from './masked-text.ts';
import styles from './SecretInput.module.css';

/** Who takes the secret along would get dots, and lose the secret with Cut or by dragging it. */
const STAYING = { onCopy: refuse, onCut: refuse, onDragStart: refuse };

interface SecretInputProps extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange' | 'onBlur'> {
  value?: string;
  onChange(event: { target: { value: string } }): void;
  /** When both the field and its eye are left. Whoever stores the secret then may have nothing to show afterwards. */
  onBlur?(): void;
}

/**
 * For a key, a token or any secret but the password of this page. Browsers would put that one into a password field,
 * whatever `autoComplete` says, and offer to save what is typed. So this is a text field that holds only dots: they
 * are also all that can be copied or dragged out of it, and that a screen reader is told.
 */
export function SecretInput({ value = '', onChange, onBlur, ...inputProps }: SecretInputProps) {
  const { t } = useTranslation();
  const [isShown, setShown] = useState(false);
  /** An input method loses its place when the text is changed under it. */
  const [composed, setComposed] = useState<string>();
  const text = isShown ? value : (composed ?? maskText(value));

  function edit(input: HTMLInputElement, isComposing: boolean): void {
    const caret = input.selectionEnd ?? input.value.length;
    const secret = isShown ? input.value : readMaskedEdit(value, text, input.value, caret);
    if (secret === undefined) return;
    setComposed(isComposing ? input.value : undefined);
    if (!isShown && !isComposing) {
      // Left to React, the caret would go to the end.
      input.value = maskText(secret);
      input.setSelectionRange(caret, caret);
    }
    onChange({ target: { value: secret } });
  }

  function leave({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>): void {
    const isInField = currentTarget.closest('.ant-input-affix-wrapper')?.contains(relatedTarget);
    // Only the window was left, maybe to compare the secret with another one.
    const isCompared = isShown && document.activeElement === currentTarget;
    if (!isInField && !isCompared) onBlur?.();
  }

  return (
    <Input
      {...inputProps}
      {...(isShown ? undefined : STAYING)}
      value={text}
      autoComplete="off"
      autoCapitalize="none"
      autoCorrect="off"
      spellCheck={false}
      classNames={{ input: isShown ? undefined : styles.masked }}
      suffix={
        <IconButton
          size="small"
          icon={isShown ? Eye : EyeOff}
          label={t('common.show')}
          aria-pressed={isShown}
          disabled={inputProps.disabled}
          // The caret stays where it is, and some browsers would not tell that the eye was pressed.
          onMouseDown={refuse}
          onBlur={leave}
          onClick={(event) => {
            setShown(!isShown);
            // It would call the keyboard into the field, where a second press of Space is typed.
            event.stopPropagation();
          }}
        />
      }
      onInput={({ currentTarget, nativeEvent }) => edit(currentTarget, nativeEvent.isComposing)}
      onBlur={leave}
      onCompositionEnd={({ currentTarget }) => edit(currentTarget, false)}
    />
  );
}

function refuse(event: SyntheticEvent): void {
  event.preventDefault();
}
