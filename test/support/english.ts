import { createInstance } from 'i18next';
import translation from '../../src/locales/en-US.json' with { type: 'json' };

/** The real English texts, for testing code that words things. */
export const t = await createInstance().init({
  lng: 'en-US',
  resources: { 'en-US': { translation } },
  interpolation: { escapeValue: false },
});
