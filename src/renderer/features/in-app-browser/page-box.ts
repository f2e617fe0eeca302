/** Holds running pages. They go on while it is hidden, and so outlive the panel that shows them. */
export interface PageBox {
  element: HTMLElement;
  /** Until the returned function is called. */
  showIn(slot: HTMLElement): () => void;
  remove(): void;
}

let webPages: PageBox | undefined;

/** The box of the browser tabs' pages, and of documents. */
export function getPageBox(): PageBox {
  webPages ??= createPageBox();
  return webPages;
}

/** A ref for the positioned element in which they are to be seen. */
export function showPagesIn(slot: HTMLElement | null): (() => void) | undefined {
  return slot ? getPageBox().showIn(slot) : undefined;
}

export function createPageBox(): PageBox {
  const element = document.createElement('div');
  hide();

  function hide(): void {
    // Without its size a document would forget where it was.
    const { width = 0, height = 0 } = element.firstElementChild?.getBoundingClientRect() ?? {};
    move(element, document.body);
    const place = `position: fixed; bottom: 100%; width: ${width}px; height: ${height}px`;
    element.style.cssText = `display: flex; flex-direction: column; visibility: hidden; ${place}`;
  }

  return {
    element,
    showIn(slot) {
      move(element, slot);
      element.style.cssText = 'display: contents';
      return () => {
        if (element.parentElement === slot) hide();
      };
    },
    remove: () => element.remove(),
  };
}

/** Taken out and put in again, a frame would load its page anew. */
function move(element: HTMLElement, parent: HTMLElement & { moveBefore?(node: Node, child: Node | null): void }): void {
  if (element.isConnected && parent.isConnected && parent.moveBefore) parent.moveBefore(element, null);
  else parent.append(element);
}
