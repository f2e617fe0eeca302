import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { PageConsoleLine, PageReport, PageSource } from '../../../../common/embedded-view.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { useScrollPercentObserver } from '../../../base/split/scroll-sync.ts';
import { toFileUrl } from '../../../state/files/document-addresses.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { EmbeddedView, type ViewHandle } from '../../in-app-browser/EmbeddedView.tsx';
import { isPathInsideWorkspace, normalizeAbsolutePath } from '../assets/paths.ts';
import { describeSource, logHtmlPreviewEvent } from './log.ts';
import styles from './page.module.css';
import type { HTMLRendererProps } from './props.ts';
import {
  buildInspectModeScript,
  buildScrollScript,
  INSPECT_MARKER,
  SCROLL_MARKER,
  SCROLL_REPORT_SCRIPT,
} from './scripts.ts';

/** Where a document without a file is served. The name is reserved, so no server has it. */
const MEMORY_ADDRESS = 'http://preview.invalid/';

/** Unsaved text is served at its file's address, so that relative images and links mean what they will mean. */
export function DesktopPage({ text, ...props }: HTMLRendererProps & { text: string }) {
  const {
    file_path,
    workspace,
    isDirty = false,
    inspectMode = false,
    isShown,
    reloadCount,
    refreshCount,
    copySuccessMessage: copySuccess,
    onScroll,
  } = props;
  const view = useRef<ViewHandle>(null);
  const ownBox = useRef<HTMLDivElement>(null);
  const box = props.containerRef ?? ownBox;
  const shownAddress = useRef('');
  const place = useRef(0);
  const hasArrived = useRef(false);
  const [finishedLoads, setFinishedLoads] = useState(0);

  const url = file_path ? toFileUrl(file_path) : MEMORY_ADDRESS;
  const isFromDisk = Boolean(file_path) && !isDirty;
  const isInWorkspace = isPathInsideWorkspace(workspace, normalizeAbsolutePath(file_path ?? ''));
  const fileRoot = isInWorkspace ? workspace : undefined;
  const source: PageSource = { url, text: isFromDisk ? undefined : text, fileRoot, startsOver: true };

  // Also when the text of a saved file changes: it has been read again, and the page on screen is the old one.
  const edition = JSON.stringify([url, fileRoot, text, reloadCount, refreshCount]);
  const origin = JSON.stringify([url, fileRoot, isFromDisk, refreshCount]);
  const loaded = useRef({ edition, origin });
  const load = useEffectEvent(() => {
    // A link may have led to another page, which is still the one to be seen.
    if (isFromDisk && hasArrived.current && loaded.current.origin === origin) return view.current?.reload();
    hasArrived.current = false;
    view.current?.load(source);
  });
  useEffect(() => {
    if (loaded.current.edition === edition) return;
    load();
    loaded.current = { edition, origin };
  }, [edition, origin]);

  const getContentLength = useEffectEvent(() => props.content.length);
  useEffect(() => {
    logHtmlPreviewEvent('info', 'html_preview_source_selected', {
      source: isFromDisk ? 'file' : 'data',
      reason: isFromDisk ? 'clean-local-file' : file_path ? 'dirty-content' : 'inline-content',
      fileName: file_path && getLastSegment(file_path),
      hasFilePath: Boolean(file_path),
      isDirty,
      contentLength: getContentLength(),
      src: describeSource(url),
    });
  }, [isFromDisk, file_path, isDirty, url]);

  useEffect(() => {
    if (finishedLoads > 0) void view.current?.evaluate(buildInspectModeScript(inspectMode, { copySuccess }));
  }, [finishedLoads, inspectMode, copySuccess]);

  function scrollTo(fraction: number): void {
    place.current = fraction;
    void view.current?.evaluate(buildScrollScript(fraction));
  }
  useScrollPercentObserver(box, scrollTo);

  function hear({ text: line, level, line: lineNumber, source: address }: PageConsoleLine): void {
    // Any page can write the marker, and the element goes into the user's composer.
    if (line.startsWith(INSPECT_MARKER) && inspectMode) {
      const { html, tag } = readFields(line, INSPECT_MARKER);
      if (typeof html === 'string' && typeof tag === 'string') props.onElementSelected?.({ html, tag });
      else console.warn('[HTMLRenderer] Failed to parse inspect element message:', line);
    } else if (line.startsWith(SCROLL_MARKER)) {
      const { scrollTop: top, scrollHeight: whole, clientHeight: seen } = readFields(line, SCROLL_MARKER);
      if (typeof top === 'number' && typeof whole === 'number' && typeof seen === 'number') {
        place.current = top / (whole - seen || 1);
        onScroll?.(top, whole, seen);
      } else console.warn('[HTMLRenderer] Failed to parse scroll message:', line);
    } else if (level >= 2) {
      const data = { level, line: lineNumber, message: line, source: describeSource(address) };
      if (level > 2) logHtmlPreviewEvent('error', 'html_preview_console_error', data);
      else logHtmlPreviewEvent('warn', 'html_preview_console_warning', data);
    }
  }

  function receive(report: PageReport): void {
    if (report.type === 'console') hear(report);
    else if (report.type === 'file-read') props.onFileRead?.(report.path);
    else if (report.type === 'navigated') {
      if (report.url !== shownAddress.current) place.current = 0;
      shownAddress.current = report.url;
      hasArrived.current = true;
    } else if (report.type === 'load-finished') {
      setFinishedLoads((count) => count + 1);
      void view.current?.evaluate(SCROLL_REPORT_SCRIPT);
      // An edit loads the page anew, which should not cost the reader's place.
      if (place.current > 0) scrollTo(place.current);
    } else if (report.type === 'load-failed') {
      const { errorCode, errorDescription, isMainFrame } = report;
      const data = { errorCode, errorDescription, isMainFrame, url: describeSource(report.url || url) };
      logHtmlPreviewEvent('error', 'html_preview_webview_failed_load', data);
    }
  }

  return (
    <div ref={box} className={styles.box}>
      <EmbeddedView ref={view} type="preview" isShown={isShown} getSource={() => source} onReport={receive} />
    </div>
  );
}

function readFields(line: string, marker: string): Record<string, unknown> {
  const fields = parseJson(line.slice(marker.length));
  return isRecord(fields) ? fields : {};
}
