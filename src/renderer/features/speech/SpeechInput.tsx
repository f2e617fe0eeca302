/*
 * Shows the lazily loaded microphone of a composer as long as the speech setting is switched on.
 */
import { SPEECH_SETTING } from '../../../common/records/speech.ts';
import { isRecord } from '../../../common/values.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useClientSetting } from '../../state/settings/client-setting.ts';
import type { DictationProps } from './button/SpeechInputButton.tsx';

export type { DictationProps };

const Dictation = lazyView(() => import('./button/SpeechInputButton.tsx'), 'Dictation');

/** A composer's microphone. Nothing of it is loaded while speech is switched off. */
export function SpeechInput(props: DictationProps) {
  // The value's shape is not taken for granted: anything but a record whose `enabled` is exactly
  // `true` counts as switched off.
  const setting = useClientSetting(SPEECH_SETTING);
  return (
    <LazyBoundary isSmall>{isRecord(setting) && setting.enabled === true && <Dictation {...props} />}</LazyBoundary>
  );
}
