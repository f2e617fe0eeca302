import { type CSSProperties, memo, type Ref } from 'react';
import Markdown from 'react-markdown';
import type { OpenLocalFile } from './file-links.ts';

export interface MarkdownViewProps {
  children?: string;
  /** The text is still arriving. */
  streaming?: boolean;
  /** For the outer box of every code block. */
  codeStyle?: CSSProperties;
  hiddenCodeCopyButton?: boolean;
  className?: string;
  /** Receives the body inside the shadow root. */
  onRef?: Ref<HTMLDivElement>;
  /** Without it, links to local files can be copied but not clicked. */
  onLocalFileLink?: OpenLocalFile;
  /** Raw HTML is sanitised and drawn, instead of shown as text. */
  allowHtml?: boolean;
}

export const MarkdownView = memo(function MarkdownView({ children, className, onRef }: MarkdownViewProps) {
  return (
    <div className={className} ref={onRef}>
      <Markdown>{children}</Markdown>
    </div>
  );
});
