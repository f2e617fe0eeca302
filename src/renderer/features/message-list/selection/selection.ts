import { clamp } from '../../../base/values/clamp.ts';

const SELECTION_TOOLBAR_HEIGHT = 32;
const GAP_PX = 8;
const EDGE_MARGIN_PX = 60;
const ROW_PREFIX = 'message-';

/** Rendered Markdown lies in shadow roots, and to the document a selection inside one looks collapsed. */
export function findSelection(target: EventTarget | undefined): Selection | null {
  const candidates = [document, ...(target instanceof Node ? shadowRootsAround(target) : [])].map(selectionOf);
  return candidates.find((each) => each && !each.isCollapsed && each.toString().trim()) ?? document.getSelection();
}

export function findMessageRowElement({ anchorNode }: Selection): Element | undefined {
  if (!anchorNode) return undefined;
  const starts = [
    anchorNode instanceof Element ? anchorNode : anchorNode.parentElement,
    ...shadowRootsAround(anchorNode).map(({ host }) => host),
  ];
  return starts.flatMap((element) => element?.closest(`.message-item[id^="${ROW_PREFIX}"]`) ?? [])[0];
}

export function getRowId(row: Element): string {
  return row.id.slice(ROW_PREFIX.length);
}

/** Above the selection where there is room. `left` is the toolbar's centre. */
export function placeToolbar(selected: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>, windowWidth: number) {
  const above = selected.top - SELECTION_TOOLBAR_HEIGHT - GAP_PX;
  return {
    top: above >= 0 ? above : selected.bottom + GAP_PX,
    left: clamp(selected.left + selected.width / 2, EDGE_MARGIN_PX, windowWidth - EDGE_MARGIN_PX),
  };
}

/** The innermost first. */
function shadowRootsAround(node: Node): ShadowRoot[] {
  const root = node.getRootNode();
  return root instanceof ShadowRoot ? [root, ...shadowRootsAround(root.host)] : [];
}

/** Only browsers of the Chromium family let a shadow root tell its selection. */
function selectionOf(root: { getSelection?(): Selection | null } | ShadowRoot): Selection | null {
  return ('getSelection' in root && root.getSelection?.()) || null;
}
