/** Empty, except while a selection is read. */
export const formulaSourceSheet = new CSSStyleSheet();

// A document's formulas stand in the page itself.
document.adoptedStyleSheets.push(formulaSourceSheet);
document.addEventListener('copy', onCopy, { capture: true });

function onCopy(event: ClipboardEvent): void {
  const [target] = event.composedPath();
  const root = target instanceof Node ? target.getRootNode() : document;
  // Only browsers of the Chromium family let a shadow root tell its selection.
  const selection = 'getSelection' in root && typeof root.getSelection === 'function' ? root.getSelection() : null;
  // The browser reads the selection right after the event. A timer would let it paint the sources first.
  requestAnimationFrame(showFormulaSources(selection));
}

/**
 * A typeset formula is loose letters, twice over: "10^6" would be taken for "106". Shows the source of each in its place
 * until the returned function is called.
 */
export function showFormulaSources(selection: Selection | null): () => void {
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  // What begins inside a formula takes the whole of it along.
  const formula = range?.startContainer.parentElement?.closest('.formula');
  if (range && formula) selection?.setBaseAndExtent(formula, 0, range.endContainer, range.endOffset);
  formulaSourceSheet.replaceSync('.katex { display: none !important } .formula-source { display: inline !important }');
  return () => formulaSourceSheet.replaceSync('');
}
