// Runs in the preview's page, as it is. It draws the document, and again whenever the file changes.

const RETRY_MS = 2_000;
const MAX_WAIT_MS = 500;
const MARGIN_PX = 16;
const READABLE_SCALE = 0.75;
/** What Word takes from its symbol fonts, which few other machines have. */
const LIST_MARKS = { '\uf076': '❖', '\uf0a7': '▪', '\uf0d8': '➢', '\uf0fc': '✓' };

const main = document.querySelector('main');
const libraries = [];
for (const source of JSON.parse(document.getElementById('libraries').textContent)) {
  libraries.push(await import(URL.createObjectURL(new Blob([source], { type: 'text/javascript' }))));
}

let presentation;
let sheetName;

const DRAW = {
  async word(bytes) {
    const next = document.createElement('div');
    const options = { useBase64URL: true, renderAltChunks: false, ignoreLastRenderedPageBreak: false };
    await window.docx.renderAsync(bytes, next, undefined, options);
    for (const style of next.querySelectorAll('style')) {
      style.textContent = style.textContent.replace(/[\uf000-\uf0ff]/g, (mark) => LIST_MARKS[mark] ?? '•');
    }
    showTextBoxes(next);
    main.replaceChildren(next);
    fitPages();
  },

  async ppt(bytes) {
    const [{ PptxViewer, RECOMMENDED_ZIP_LIMITS }] = libraries;
    const next = main.appendChild(document.createElement('div'));
    const opened = await PptxViewer.open(bytes, next, { zipLimits: RECOMMENDED_ZIP_LIMITS, pdfjs: false });
    presentation?.destroy();
    presentation = opened;
    main.replaceChildren(next);
  },

  excel(bytes) {
    const sheets = JSON.parse(new TextDecoder().decode(bytes));
    const tabs = document.querySelector('nav') ?? document.body.appendChild(document.createElement('nav'));
    function show(sheet) {
      sheetName = sheet.name;
      main.innerHTML = sheet.html;
      separateGroups();
      widenForNumbers();
      layOutRest();
      for (const tab of tabs.children) tab.ariaPressed = tab.textContent === sheetName;
    }
    const createTab = (sheet) =>
      Object.assign(document.createElement('button'), { textContent: sheet.name, onclick: () => show(sheet) });
    tabs.replaceChildren(...sheets.map(createTab));
    show(sheets.find(({ name }) => name === sheetName) ?? sheets[0]);
  },
};

/** The library puts a box's text into its rectangle, where SVG shows nothing, and colours no other shape. */
function showTextBoxes(page) {
  for (const text of page.querySelectorAll('foreignObject')) {
    const shape = text.parentElement;
    // Word adds the colour's number in its theme.
    text.style.background = shape.getAttribute('fill')?.split(' ')[0];
    shape.setAttribute('fill', 'none');
    if (shape.localName === 'rect') shape.after(text);
  }
}

/**
 * Laying out a large sheet at once would take seconds. Only a table of its own can be laid out alone; to screen readers
 * the sheet stays one.
 */
function separateGroups() {
  const columns = main.querySelector('colgroup');
  for (const group of main.querySelectorAll('thead, tbody')) {
    const rows = document.createElement('tbody');
    rows.append(columns.cloneNode(true), ...group.children);
    group.append(rows);
  }
  columns.remove();
}

const listGroups = () => [...main.querySelectorAll('.sheet > table > tbody')];

const topOf = (element) => element.getBoundingClientRect().top;
const numberOf = (row) => Number(row.firstChild.textContent);

/** The number of the row in which the view begins, if there are any, and how far into it. */
function readPlace() {
  const isAbove = (element) => topOf(element) <= topOf(main);
  // Only what is in view is sure to have been laid out, and in a hidden page nothing is.
  const group = main.clientWidth > 0 ? listGroups().findLast(isAbove) : undefined;
  const row = group && [...group.querySelectorAll('tr')].findLast(isAbove);
  return row ? { number: numberOf(row), px: topOf(main) - topOf(row) } : { px: main.scrollTop };
}

/** Rows with wrapped text may be higher than their file says, which only their layout tells. */
function findTop({ number, px }) {
  if (!number) return px;
  for (const group of listGroups()) {
    group.style.contentVisibility = 'visible';
    // That row may have been hidden since.
    const row = [...group.querySelectorAll('tr')].find((candidate) => numberOf(candidate) >= number);
    if (row) return main.scrollTop + topOf(row) - topOf(main) + px;
  }
  return main.scrollHeight;
}

/**
 * Screen readers know only the rows that have been laid out, so the others follow while nothing else happens. On a busy
 * machine the page has no idle time.
 */
async function layOutRest() {
  // Safari tells of no idle time.
  const whenIdle = window.requestIdleCallback ?? setTimeout;
  for (const group of listGroups()) {
    await new Promise((resolve) => whenIdle(resolve, { timeout: MAX_WAIT_MS }));
    if (!group.isConnected) return;
    group.style.contentVisibility = 'visible';
  }
}

/** Cut off, a number would read as another one, so its column gets the room that it lacks. */
function widenForNumbers() {
  const row = main.querySelector('.widest');
  // In a hidden page nothing can be measured yet.
  if (!row || main.clientWidth === 0) return;
  const cells = [...row.children];
  const missing = cells.map((cell) => cell.scrollWidth - cell.clientWidth);
  const pictures = [...main.querySelectorAll('.sheet > img')].map((picture) => [picture, picture.offsetLeft]);
  const starts = cells.map(({ offsetLeft }) => offsetLeft);
  const widen = (element, property, px) => {
    element.style[property] = `${Number.parseFloat(element.style[property]) + px}px`;
  };
  row.remove();
  for (const [column, px] of missing.entries()) {
    if (px <= 0) continue;
    for (const element of main.querySelectorAll(`col:nth-child(${column + 1})`)) widen(element, 'width', px);
    widen(main.querySelector('table'), 'width', px);
    for (const [picture, left] of pictures) if (left > starts[column]) widen(picture, 'left', px);
  }
}

/** A page of paper is wider than the panel. Where it would be too small to read, its text takes the panel's width. */
function fitPages() {
  main.classList.remove('flowing');
  const pages = [...main.querySelectorAll('section.docx')];
  const scales = pages.map((page) => Math.min(1, (main.clientWidth - 2 * MARGIN_PX) / page.offsetWidth));
  const isReadable = Math.min(...scales) >= READABLE_SCALE;
  for (const [index, page] of pages.entries()) page.style.zoom = isReadable ? scales[index] : 1;
  main.classList.toggle('flowing', !isReadable);
}

function tell(message, ...ports) {
  parent.postMessage(message, '*', ports);
}

/** Resolves when there is a version other than `after`, or with status 204 after a while. */
async function askForDocument(after) {
  if (location.pathname === '/') {
    const response = await fetch(`${location.search}&after=${after}`);
    return { status: response.status, version: response.headers.get('etag'), bytes: await response.arrayBuffer() };
  }
  // Behind the proxy only the window around this page is let in.
  const { port1, port2 } = new MessageChannel();
  tell({ kind: 'fetch', after }, port2);
  return new Promise((resolve) => {
    port1.onmessage = ({ data }) => resolve(data);
  });
}

async function draw({ status, bytes }) {
  const { scrollLeft } = main;
  const place = readPlace();
  try {
    if (status !== 200) throw new Error(new TextDecoder().decode(bytes));
    await DRAW[document.body.dataset.type](bytes);
    main.scrollTo(scrollLeft, findTop(place));
    tell({ kind: 'drawn' });
  } catch (error) {
    main.textContent = error.message;
    tell({ kind: 'failed', status, message: error.message });
  }
}

// Also when a hidden page comes into view.
addEventListener('resize', () => {
  fitPages();
  widenForNumbers();
});
// The document takes no text, so letters are meant for what lies around it.
addEventListener('keydown', (event) => {
  const isCommand = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
  if (!isCommand && [...event.key].length === 1) tell({ kind: 'typed', letter: event.key });
});
addEventListener('click', (event) => {
  const link = event.target.closest('a[href]');
  if (!link || link.getAttribute('href').startsWith('#')) return;
  event.preventDefault();
  tell({ kind: 'link', url: link.href });
});

for (let version = '0'; ; ) {
  const answer = await askForDocument(version).catch(() => undefined);
  if (answer?.version) {
    version = answer.version;
    await draw(answer);
  } else if (answer?.status !== 204) {
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    tell({ kind: 'lost' });
  }
}
