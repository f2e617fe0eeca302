import { Paperclip } from 'lucide-react';
import { Button } from '../../base/kit/index.ts';
import type { ImageSlot } from './slot.ts';

/** A slot's button that attaches its picture to a composer. In the gallery it makes way for that composer first. */
export function offerAsReference(label: string, attach: () => void): Pick<ImageSlot, 'actions' | 'galleryActions'> {
  const renderButton = (closeGallery?: () => void) => (
    <Button
      type="text"
      size="small"
      title={label}
      icon={<Paperclip size={14} />}
      onClick={() => {
        closeGallery?.();
        attach();
      }}
    >
      {label}
    </Button>
  );
  return { actions: renderButton(), galleryActions: renderButton };
}
