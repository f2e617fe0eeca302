let box: HTMLElement | undefined;

/** Holds the pages of all tabs. They go on running while it is hidden, and so outlive the panel that shows them. */
export function getPageBox(): HTMLElement {
  if (!box) {
    box = document.createElement('div');
    hidePages();
  }
  return box;
}

/** A ref for the positioned element in which the pages are to be seen. */
export function showPagesIn(slot: HTMLElement | null): (() => void) | undefined {
  if (!slot) return undefined;
  move(getPageBox(), slot);
  getPageBox().style.display = 'contents';
  return () => {
    if (getPageBox().parentElement === slot) hidePages();
  };
}

function hidePages(): void {
  move(getPageBox(), document.body);
  getPageBox().style.display = 'none';
}

/** Taken out and put in again, a frame would load its page anew. */
function move(element: HTMLElement, parent: HTMLElement & Partial<Pick<Document, 'moveBefore'>>): void {
  if (element.isConnected && parent.isConnected && parent.moveBefore) parent.moveBefore(element, null);
  else parent.append(element);
}
