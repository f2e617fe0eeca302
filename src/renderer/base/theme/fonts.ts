import { configService } from '../../../common/backend-client/config-service.ts';
import { createStore } from '../react/store.ts';
import {
  buildFontFamilyValue,
  clampFontSize,
  FONT_SIZE_TARGETS,
  type FontTarget,
  getDefaultFontSize,
  normalizeFontFamily,
  normalizeFontWeight,
} from './font-values.ts';

const VARIABLE_PREFIXES = { app: '--app', chat: '--chat', markdown: '--md', code: '--code' };

interface FontProperty<Value> {
  name: 'size' | 'family' | 'weight';
  keyPrefix: string;
  normalize(target: FontTarget, value: unknown, appValue: unknown): Value;
  /** The empty text removes the variable. */
  toCss(target: FontTarget, value: Value): string;
}

export const fontSizes = createFontSetting({
  name: 'size',
  keyPrefix: 'ui.fontSize.',
  normalize: (target, size, appSize) =>
    typeof size === 'number' ? clampFontSize(target, size) : getDefaultFontSize(target, clampFontSize('app', appSize)),
  toCss: (_target, size) => `${size}px`,
});

export const fontFamilies = createFontSetting({
  name: 'family',
  keyPrefix: 'ui.fontFamily.',
  normalize: (_target, value) => normalizeFontFamily(value),
  toCss: buildFontFamilyValue,
});

export const fontWeights = createFontSetting({
  name: 'weight',
  keyPrefix: 'ui.fontWeight.',
  normalize: (_target, value) => normalizeFontWeight(value),
  toCss: (_target, weight) => weight,
});

/** Keeps the page's font variables in step with the client settings, for the life of the page. */
export function initFontsAtBoot(): void {
  for (const setting of [fontSizes, fontFamilies, fontWeights]) setting.follow();
}

function createFontSetting<Value>({ name, keyPrefix, normalize, toCss }: FontProperty<Value>) {
  const store = createStore(readPersisted());

  function readPersisted(): Record<FontTarget, Value> {
    const readStored = (target: FontTarget) => configService.get(keyPrefix + target);
    const read = (target: FontTarget) => normalize(target, readStored(target), readStored('app'));
    return { app: read('app'), chat: read('chat'), markdown: read('markdown'), code: read('code') };
  }

  function apply(): void {
    const values = readPersisted();
    for (const target of FONT_SIZE_TARGETS) {
      const variable = `${VARIABLE_PREFIXES[target]}-font-${name}`;
      document.documentElement.style.setProperty(variable, toCss(target, values[target]));
    }
    store.set(values);
  }

  function follow(): void {
    configService.onLoaded(apply);
    for (const target of FONT_SIZE_TARGETS) configService.subscribe(keyPrefix + target, apply);
  }

  /** The page changes at once, and keeps the value also when the backend refuses it. */
  async function set(target: FontTarget, value: Value): Promise<void> {
    try {
      await configService.set(keyPrefix + target, normalize(target, value, undefined));
    } catch (error) {
      console.error(`Failed to persist font ${name}:`, error);
    }
  }

  async function reset(target: FontTarget): Promise<void> {
    try {
      await configService.remove(keyPrefix + target);
    } catch (error) {
      console.error(`Failed to persist font ${name}:`, error);
    }
  }

  return { get: store.get, subscribe: store.subscribe, set, reset, follow };
}
