/*
 * Draws a box in the proportions of the expected picture, with a spinner, an error sign, the
 * model's name, a label and a notice as the props ask.
 */
import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { Spinner } from '../../base/widgets/Spinner.tsx';
import styles from './pictures.module.css';
import { parseAspectRatio } from './slot.ts';

/**
 * Bounds the longer side of the box unless it fills its container.
 */
const MAX_SIDE_PX = 640;

/**
 * `pending` and `failed` are independent switches here; the callers see to it that not both are
 * set.
 */
interface Props {
  ratio: string | number | undefined;
  label: string | undefined;
  pending?: boolean;
  failed?: boolean;
  modelName?: string;
  notice?: string;
  fillWidth?: boolean;
  children?: ReactNode;
}

/** Holds the place of a picture that is not there. */
export function GeneratedImagePlaceholder(props: Props) {
  const { label, pending = false, failed = false, modelName, notice, fillWidth, children } = props;
  const aspectRatio = parseAspectRatio(props.ratio);
  // Narrowing tall pictures also bounds the height: a ratio of 0.5 gives 320px by 640px, while a
  // ratio of 2 keeps the full 640px and is 320px high. `min` lets the box shrink in a narrower
  // container.
  const inlineSize = fillWidth ? '100%' : `min(100%, ${MAX_SIDE_PX * Math.min(1, aspectRatio)}px)`;
  return (
    <div
      className={styles.placeholder}
      role="status"
      aria-busy={pending}
      data-pending={pending}
      data-failed={failed}
      style={{ aspectRatio, inlineSize }}
    >
      {pending && <Spinner size={20} />}
      {failed && <CircleAlert size={20} aria-hidden />}
      {modelName && <EllipsisText className={styles.model}>{modelName}</EllipsisText>}
      <p>{label}</p>
      {(notice || children) && (
        <div className={styles.notice}>
          {notice}
          {children}
        </div>
      )}
    </div>
  );
}
