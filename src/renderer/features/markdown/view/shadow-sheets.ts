import { activeThemeStore } from '../../../base/theme/active-theme.ts';
import { forceImportantDeclarations } from '../../../base/theme/custom-css.ts';
import { formulaSourceSheet } from '../formula-sources.ts';
import fixedCss from './shadow.css?inline';

const fixedSheet = new CSSStyleSheet();
const mathSheet = new CSSStyleSheet();
const customSheet = new CSSStyleSheet();

/** Shared by every shadow root of the window. The theme's variables need no copy: they are inherited. */
export const SHADOW_SHEETS = [mathSheet, fixedSheet, customSheet, formulaSourceSheet];

fixedSheet.replaceSync(fixedCss);
followCustomCss();
activeThemeStore.subscribe(followCustomCss);

/** The math library's stylesheet has to be in the page, since a shadow root can't declare fonts. */
export function adoptMathRules(): void {
  const rules = [...document.styleSheets].flatMap(readRules).filter((rule) => rule.includes('.katex'));
  mathSheet.replaceSync(rules.join('\n'));
}

function followCustomCss(): void {
  customSheet.replaceSync(forceImportantDeclarations(activeThemeStore.get().activeTheme?.css ?? ''));
}

function readRules(sheet: CSSStyleSheet): string[] {
  try {
    return [...sheet.cssRules].map((rule) => rule.cssText);
  } catch {
    // A sheet from another origin can't be read, and is not ours.
    return [];
  }
}
