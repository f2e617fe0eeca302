import { memo, useEffect, useState } from 'react';
import { type BlockSettings, MarkdownBlock } from './MarkdownBlock.tsx';

interface SectionProps extends BlockSettings {
  blocks: readonly string[];
  isLast: boolean;
}

/**
 * A run of blocks. Once a reply has grown past it, neither React nor the browser looks into it again while it is out
 * of view: otherwise every frame would cost more than the one before.
 */
export const MarkdownSection = memo(function MarkdownSection({ blocks, isLast, ...settings }: SectionProps) {
  const [isAtRest, setAtRest] = useState(false);
  useEffect(() => {
    // The browser must first lay it out once, to remember its height.
    const frame = requestAnimationFrame(() => setAtRest(!isLast));
    return () => cancelAnimationFrame(frame);
  }, [isLast]);

  return (
    <div className="markdown-section" data-at-rest={isAtRest || undefined}>
      {blocks.map((text, index) => (
        <MarkdownBlock key={index} text={text} {...settings} />
      ))}
    </div>
  );
}, looksTheSame);

function looksTheSame(before: SectionProps, after: SectionProps): boolean {
  return (
    before.isLast === after.isLast &&
    before.htmlPlugins === after.htmlPlugins &&
    before.blocks.length === after.blocks.length &&
    before.blocks.every((text, index) => text === after.blocks[index])
  );
}
