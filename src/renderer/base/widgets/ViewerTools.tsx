import { clsx } from 'clsx';
import type { LucideIcon } from 'lucide-react';
import { StepBack } from '../navigation/StepBack.tsx';
import { IconButton } from './IconButton.tsx';
import styles from './ViewerTools.module.css';

export type ViewerTool = [icon: LucideIcon, label: string, onClick: () => void];

interface ViewerToolsProps {
  tools: ViewerTool[];
  /** Closes the viewer, at a phone's way back. */
  onClose(): void;
  className?: string;
}

/** The buttons of a viewer that covers the window. The kit's tooltips would lie under it. */
export function ViewerTools({ tools, onClose, className }: ViewerToolsProps) {
  return (
    <div className={clsx(styles.tools, className)}>
      <StepBack onBack={onClose} />
      {tools.map(([icon, label, onClick]) => (
        <span key={label} title={label}>
          <IconButton size="bar" icon={icon} label={label} tooltip={null} onClick={() => onClick()} />
        </span>
      ))}
    </div>
  );
}
