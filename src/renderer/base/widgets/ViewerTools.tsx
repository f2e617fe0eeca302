import { clsx } from 'clsx';
import type { LucideIcon } from 'lucide-react';
import { IconButton } from './IconButton.tsx';
import styles from './ViewerTools.module.css';

interface ViewerToolsProps {
  tools: [icon: LucideIcon, label: string, onClick: () => void][];
  className?: string;
}

/** The buttons of a viewer that covers the window. The kit's tooltips would lie under it. */
export function ViewerTools({ tools, className }: ViewerToolsProps) {
  return (
    <div className={clsx(styles.tools, className)}>
      {tools.map(([icon, label, onClick]) => (
        <span key={label} title={label}>
          <IconButton size="bar" icon={icon} label={label} tooltip={null} onClick={() => onClick()} />
        </span>
      ))}
    </div>
  );
}
