/*
 * Decides whether the login scene may move, and runs the tilt while it may. A stored wish for full
 * motion outweighs the system's setting for reduced motion, while a hidden page or a scene less
 * than a tenth in view stops it. The tilt also needs a fine pointer that can hover.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { readStored } from '../../../base/platform/local-storage.ts';
import { reducedMotion, watchMediaQuery } from '../../../base/platform/media-query.ts';
import { useStore } from '../../../base/react/store.ts';
import { followPointer } from './tilt.ts';

const MOTION_KEY = 'orvel.rezu.loginMotion';
const VISIBLE_SHARE = 0.1;
const finePointer = watchMediaQuery('(hover: hover) and (pointer: fine)');

export function useLoginSceneMotion(scene: HTMLElement | null, inner: HTMLElement | null) {
  const [isMotionWanted] = useState(() => readStored(MOTION_KEY) === 'full');
  const reduced = useStore(reducedMotion) && !isMotionWanted;
  const isPageHidden = useSyncExternalStore(onVisibilityChange, () => document.hidden);
  // Counts as in view until the observer first reports.
  const [isInView, setInView] = useState(true);
  const stopped = isPageHidden || !isInView;
  const mayTilt = useStore(finePointer) && !reduced && !stopped;

  useEffect(() => {
    if (!scene) return;
    const observer = new IntersectionObserver(
      (entries) => setInView((entries.at(-1)?.intersectionRatio ?? 0) >= VISIBLE_SHARE),
      { threshold: VISIBLE_SHARE },
    );
    observer.observe(scene);
    return () => observer.disconnect();
  }, [scene]);
  // What `followPointer` returns is the effect's cleanup, so the stage is set upright as soon as
  // one condition falls away.
  useEffect(() => (mayTilt && scene && inner ? followPointer(scene, inner) : undefined), [mayTilt, scene, inner]);

  return { reduced, stopped };
}

function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener);
  return () => document.removeEventListener('visibilitychange', listener);
}
