import type { CanvasLook } from '../common/canvas-protocol.ts';

export function Failure({ look, detail, onRetry }: { look: CanvasLook; detail: string; onRetry(): void }) {
  return (
    <div className="notice" role="alert">
      <p>
        {look.texts.failed}: <bdi>{detail}</bdi>
      </p>
      <button type="button" className="plain" onClick={onRetry}>
        {look.texts.retry}
      </button>
    </div>
  );
}
