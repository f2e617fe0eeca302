import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import type { DictationProps } from './button/SpeechInputButton.tsx';
import { useKeptDictations } from './kept-dictations.ts';

const KeptDictationList = lazyView(() => import('./button/KeptDictationList.tsx'), 'KeptDictationList');

/** What was dictated to a composer and could not be transcribed yet. */
export function KeptDictations(props: DictationProps) {
  const dictations = useKeptDictations(props.chatId);
  if (dictations.length === 0) return null;
  return (
    <LazyBoundary isSmall>
      <KeptDictationList {...props} dictations={dictations} />
    </LazyBoundary>
  );
}
