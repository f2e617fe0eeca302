import '@excalidraw/excalidraw/index.css';
import { Excalidraw, hashElementsVersion, MainMenu } from '@excalidraw/excalidraw';
import type { ExcalidrawImperativeAPI, ExcalidrawProps } from '@excalidraw/excalidraw/types';
import { ArrowLeft } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { CanvasLook } from '../common/canvas-protocol.ts';
import { parseUrl } from '../common/values.ts';
import { createAutosave, type SaveState } from './autosave.ts';
import { Failure } from './Failure.tsx';
import { host } from './host.ts';
import { exportResult, type OpenCanvas, openCanvas, toStoredScene } from './scene.ts';
import { useLoaded } from './use-loaded.ts';
import { serveRequests } from './window-link.ts';

const UI_OPTIONS = { canvasActions: { loadScene: false, saveToActiveFile: false, export: false } } as const;
/** A text is read from its top, clear of the toolbar and of the panel that wide windows have. */
const TEXT_VIEW = { scrollX: innerWidth > 900 ? 248 : 24, scrollY: 120 };

interface EditorProps {
  look: CanvasLook;
  onLeave(): void;
}

export function Editor({ id, ...props }: EditorProps & { id: string }) {
  const { value: canvas, failure, reload } = useLoaded(useCallback(() => openCanvas(id), [id]));
  if (failure !== undefined) return <Failure look={props.look} detail={failure} onRetry={reload} />;
  return canvas && <Drawing canvas={canvas} {...props} />;
}

function Drawing({ canvas, look, onLeave }: EditorProps & { canvas: OpenCanvas }) {
  const { id, source } = canvas;
  const { texts } = look;
  const [drawing, setDrawing] = useState<ExcalidrawImperativeAPI>();
  const [saveState, setSaveState] = useState<SaveState>('saved');
  const latest = useRef({ name: canvas.name, ...canvas.scene, fingerprint: '' });
  const [autosave] = useState(() =>
    createAutosave(() => {
      const { name, elements, files } = latest.current;
      return host.save(id, name, toStoredScene(id, elements, files));
    }, setSaveState),
  );

  // From the start: the name can be changed while the library still loads.
  useEffect(() => {
    // Nobody is left to tell of a failure.
    const saveAtLast = () => void autosave.flush().catch(() => {});
    addEventListener('pagehide', saveAtLast);
    addEventListener('keydown', closeDialog);
    const stopServing = serveRequests({
      save: autosave.flush,
      async export() {
        await autosave.flush();
        if (!source) return;
        if (!drawing) throw new Error('The canvas is still loading');
        await host.setResult(id, await exportResult(source, drawing));
      },
    });
    return () => {
      removeEventListener('pagehide', saveAtLast);
      removeEventListener('keydown', closeDialog);
      stopServing();
    };
  }, [id, source, drawing, autosave]);

  // The library gives this button no name.
  useEffect(() => {
    if (drawing) document.querySelector('.main-menu-trigger')?.setAttribute('aria-label', texts.menu ?? '');
  }, [drawing, texts]);

  // It is also called for every move of the pointer, and with an empty scene before ours is loaded.
  const noteScene: ExcalidrawProps['onChange'] = (elements, { isLoading }, files) => {
    const fingerprint = `${hashElementsVersion(elements)}:${Object.keys(files).length}`;
    const former = latest.current.fingerprint;
    if (isLoading || !drawing || fingerprint === former) return;
    latest.current = { ...latest.current, elements, files, fingerprint };
    if (former) autosave.noteChange();
    else if (source?.kind !== 'text')
      drawing.scrollToContent(elements, { fitToContent: true, viewportZoomFactor: 0.75 });
  };

  const openLink: ExcalidrawProps['onLinkOpen'] = ({ link }, event) => {
    event.preventDefault();
    const address = parseUrl(link ?? '');
    // One to a shape names this page's server, whose port changes with each start.
    const shape = address?.hostname === location.hostname && address.searchParams.get('element');
    if (shape) drawing?.scrollToContent(shape, { animate: true });
    // The window hands it to the person's browser.
    else if (address) window.open(address, '_blank', 'noopener');
  };

  function rename(name: string): void {
    latest.current.name = name;
    autosave.noteChange();
  }

  function leave(): void {
    // The bar says when the canvas is not saved, and it stays open.
    autosave.flush().then(onLeave, () => {});
  }

  return (
    <div className="editor">
      {(!source || saveState === 'notSaved') && (
        // The library turns the document to its own language, which is English where it lacks ours.
        <header dir={look.direction}>
          {!source && (
            <>
              <button type="button" className="plain" aria-label={texts.returnHome} onClick={leave}>
                <ArrowLeft size={16} className="mirrored" aria-hidden />
                <span className="wide">{texts.returnHome}</span>
              </button>
              <input
                aria-label={texts.name}
                placeholder={texts.untitled}
                maxLength={200}
                defaultValue={canvas.name}
                onChange={({ target }) => rename(target.value)}
              />
            </>
          )}
          <span className="quiet" role="status" data-state={saveState}>
            {texts[saveState]}
          </span>
        </header>
      )}
      <div className="drawing">
        <Excalidraw
          excalidrawAPI={setDrawing}
          initialData={{ ...canvas.scene, appState: source?.kind === 'text' ? TEXT_VIEW : {} }}
          theme={look.theme}
          langCode={look.language === 'en-US' ? 'en' : look.language}
          UIOptions={UI_OPTIONS}
          aiEnabled={false}
          validateEmbeddable={false}
          autoFocus
          onChange={noteScene}
          onLinkOpen={openLink}
        >
          <MainMenu>
            <MainMenu.DefaultItems.SaveAsImage />
            <MainMenu.DefaultItems.SearchMenu />
            <MainMenu.DefaultItems.Help />
            <MainMenu.DefaultItems.ClearCanvas />
          </MainMenu>
        </Excalidraw>
      </div>
    </div>
  );
}

/** The library's dialogs hear Escape only while they hold the focus, which a notice and a busy button do not keep. */
function closeDialog({ key }: KeyboardEvent): void {
  if (key !== 'Escape' || document.activeElement !== document.body) return;
  document.querySelector<HTMLElement>('.Modal__background')?.click();
}
