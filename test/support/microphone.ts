import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { STT_SAMPLE_RATE } from '../../src/common/records/speech.ts';
import { encodeWavFromPcm } from '../../src/renderer/features/speech/recording/pcm.ts';
import { findTestBrowser } from './desktop.ts';

/** A browser whose microphone plays a warbling tone; a steady one would be filtered out as noise. */
export async function writeBrowserWithMicrophone(folder: string): Promise<string> {
  const [sound, wrapper] = [join(folder, 'sound.wav'), join(folder, 'browser')];
  const pcm = Int16Array.from(
    { length: 4 * STT_SAMPLE_RATE },
    (_, at) => 16_000 * Math.sin(at / 9 + 40 * Math.sin(at / 900)),
  );
  writeFileSync(sound, await encodeWavFromPcm(pcm).bytes());
  const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture="${sound}"`;
  writeFileSync(wrapper, `#!/bin/sh\nexec "${findTestBrowser()}" ${flags} "$@"\n`, { mode: 0o755 });
  return wrapper;
}
