import { Frame, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { CanvasLook } from '../common/canvas-protocol.ts';
import { Failure } from './Failure.tsx';
import { host } from './host.ts';
import { useLoaded } from './use-loaded.ts';

export function CanvasList({ look, onOpen }: { look: CanvasLook; onOpen(id: string): void }) {
  const { texts, language } = look;
  const { value: canvases, failure, reload, fail } = useLoaded(host.list);
  const [doomedId, setDoomedId] = useState<string>();
  const dates = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' });

  return (
    <main className="list" dir={look.direction}>
      <header>
        <h1>{texts.title}</h1>
        <button
          type="button"
          className="primary"
          // A double click makes one canvas.
          onClick={({ detail }) => detail < 2 && host.create('').then(({ id }) => onOpen(id), fail)}
        >
          <Plus size={16} aria-hidden />
          {texts.create}
        </button>
      </header>
      {failure !== undefined && <Failure look={look} detail={failure} onRetry={reload} />}
      {canvases?.length === 0 && (
        <div className="notice">
          <Frame size={24} aria-hidden />
          <p>{texts.empty}</p>
        </div>
      )}
      <ul>
        {canvases?.map(({ id, name, updatedAt }) => (
          <li key={id}>
            <button type="button" className="plain row" title={name} onClick={() => onOpen(id)}>
              <bdi>{name || texts.untitled}</bdi>
              <span className="quiet">{dates.format(updatedAt)}</span>
            </button>
            <button
              type="button"
              className="plain remove"
              aria-label={doomedId === id ? undefined : texts.remove}
              title={texts.remove}
              onClick={({ detail }) => {
                // The second half of a double click confirms nothing.
                if (doomedId !== id) setDoomedId(id);
                else if (detail < 2) host.remove(id).then(reload, fail);
              }}
              onBlur={() => setDoomedId(undefined)}
            >
              {doomedId === id ? texts.confirmRemove : <Trash2 size={16} aria-hidden />}
            </button>
          </li>
        ))}
      </ul>
    </main>
  );
}
