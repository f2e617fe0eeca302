import type { Declaration } from 'postcss';
import parse from 'postcss/lib/parse';

const HEADER = '/* 以下是用户自定义样式，已设为 important */\n/* Custom styles of the user follow, made important */';

/** In these a browser drops every important declaration: animations and fonts would vanish. */
const PLAIN_AT_RULES =
  /^(-\w+-)?(keyframes|font-face|font-feature-values|font-palette-values|property|counter-style|position-try)$/i;

/** A theme's own CSS, made to win over the application's. */
export function prepareCustomCss(css: string): string {
  return css.trim() ? `${HEADER}\n${forceImportantDeclarations(css)}`.trim() : '';
}

export function forceImportantDeclarations(css: string): string {
  try {
    const root = parse(css, { map: false });
    root.walkDecls((declaration) => {
      if (mayBeImportant(declaration)) declaration.important = true;
    });
    return root.toString();
  } catch {
    // The browser is more forgiving than the parser, and uses what it can.
    return css;
  }
}

function mayBeImportant(declaration: Declaration): boolean {
  for (let node = declaration.parent; node && node.type !== 'root'; node = node.parent) {
    if (node.type === 'atrule' && PLAIN_AT_RULES.test(node.name)) return false;
  }
  return true;
}
