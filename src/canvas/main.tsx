/*
 * Starts the canvas page: it shows nothing until the parent window has sent a look, then either
 * the list or the editor, which is loaded only when a canvas is opened.
 */
import './canvas.css';
import { lazy, Suspense, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { CanvasList } from './CanvasList.tsx';
import { connectWindow, useLook } from './window-link.ts';

const Editor = lazy(async () => ({ default: (await import('./Editor.tsx')).Editor }));

function App() {
  const look = useLook();
  // Only the hash of the first render counts: `#abc` opens `abc`, and no hash gives an empty id
  // and so the list.
  const [openId, setOpenId] = useState(location.hash.slice(1));
  if (!look) return null;
  if (!openId) return <CanvasList look={look} onOpen={setOpenId} />;
  return (
    <Suspense>
      <Editor id={openId} look={look} onLeave={() => setOpenId('')} />
    </Suspense>
  );
}

// Where the drawing library looks for its fonts.
Reflect.set(window, 'EXCALIDRAW_ASSET_PATH', new URL('.', location.href).href);
connectWindow();
const root = document.getElementById('root');
if (root) createRoot(root).render(<App />);
