/*
 * Translates the page's CSS variables into a theme for Ant Design and renews it when the look of
 * the document or a media query changes. `readKitTheme` takes a snapshot of the computed styles,
 * and `useKitTokens` keeps the latest one as state, replacing it only when something differs.
 * Colours that yield no value are left out, so that the kit's defaults apply.
 */
import { type ThemeConfig, theme } from 'antd';
import { useLayoutEffect, useState } from 'react';
import { getDocumentTheme, onDocumentLookChange } from '../../theme/document-theme.ts';
import { watchMediaQuery } from '../../utils/media-query.ts';
import { textColorOn, toHexColor } from './color.ts';

/** Fills primary buttons, switches and checks, unless the theme brings an accent of its own. */
const KIT_PRIMARY = '#4E5969';

const reducedMotion = watchMediaQuery('(prefers-reduced-motion: reduce)');
/**
 * Its value is not read here. A change only causes a new reading, in case the style sheet sets
 * other values for touch.
 */
const touchScreen = watchMediaQuery('(pointer: coarse)');

/** The page's computed theme as plain values: the kit derives shades from them, which it cannot do from `var()`. */
export function useKitTokens(): ThemeConfig {
  const [config, setConfig] = useState(readKitTheme);
  useLayoutEffect(() => {
    function refresh(): void {
      const next = readKitTheme();
      // A new object makes the kit compute all its styles again.
      setConfig((current) => (isSameTheme(current, next) ? current : next));
    }
    // The extra `refresh` after subscribing catches a change that came between the first render
    // and this effect.
    const stops = [onDocumentLookChange(refresh), reducedMotion.subscribe(refresh), touchScreen.subscribe(refresh)];
    refresh();
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return config;
}

/**
 * The algorithm is a function, which `JSON.stringify` leaves out, so a switch between light and
 * dark has to be compared separately.
 */
function isSameTheme(one: ThemeConfig, other: ThemeConfig): boolean {
  return one.algorithm === other.algorithm && JSON.stringify(one) === JSON.stringify(other);
}

function readKitTheme(): ThemeConfig {
  const style = getComputedStyle(document.documentElement);
  // A variable that is not set reads as an empty string, which the fallbacks with `||` below rely
  // on.
  const read = (name: string) => style.getPropertyValue(name).trim();
  const color = (name: string) => toHexColor(read(name));
  const fontSize = Number.parseFloat(read('--app-font-size')) || 14;
  // Leaves room for large text. With a font of 14 the text needs 21 + 8 = 29, so a row of 32
  // stays; with 20 it needs 30 + 8 = 38 and the control grows.
  const controlHeight = Math.max(Number.parseFloat(read('--row-height')) || 32, Math.round(fontSize * 1.5) + 8);

  const accent = color('--primary');
  // The raw texts are compared, so a theme counts as having its own accent as soon as `--primary`
  // differs from the stock value.
  const hasOwnAccent = read('--primary') !== read('--stock-primary');
  // An accent that cannot be turned into a colour falls back to the kit's primary, so `onFill`
  // always has a fill to contrast with.
  const fill = (hasOwnAccent && accent) || KIT_PRIMARY;
  const onFill = textColorOn(fill);
  const danger = color('--danger');
  // The kit's primary is too dark to be read as text or as a thin line on a dark page.
  const accented = withoutGaps({ colorPrimary: accent, colorPrimaryHover: accent, colorPrimaryActive: accent });
  // Input-like components share these borders, so that hover and focus show the accent and not the
  // fill.
  const field = withoutGaps({ hoverBorderColor: accent, activeBorderColor: accent });

  // `danger && …` passes a missing colour on, for `withoutGaps` to remove. With reduced motion the
  // durations become 0.001s, so changes appear at once.
  return {
    algorithm: getDocumentTheme() === 'dark' ? theme.darkAlgorithm : theme.defaultAlgorithm,
    // Users' own CSS relies on class names that stay the same.
    hashed: false,
    token: withoutGaps({
      colorPrimary: fill,
      colorPrimaryBorder: accent,
      colorLink: color('--info'),
      colorSuccess: color('--success'),
      colorWarning: color('--warning'),
      colorError: danger,
      colorInfo: color('--info'),
      colorText: color('--text-primary'),
      colorTextSecondary: color('--text-secondary'),
      colorTextTertiary: color('--text-secondary'),
      colorTextQuaternary: color('--text-disabled'),
      colorBgContainer: color('--bg-base'),
      colorBgLayout: color('--bg-1'),
      colorBgElevated: color('--dialog-fill-0'),
      colorBorder: color('--border-base'),
      colorBorderSecondary: color('--border-light'),
      controlItemBgActive: color('--bg-active'),
      controlItemBgActiveHover: color('--bg-active'),
      controlOutline: 'transparent',
      fontSize,
      fontFamily: read('--app-font-family') || read('--font-sans'),
      fontFamilyCode: read('--code-font-family') || read('--font-mono'),
      controlHeight,
      borderRadius: 8,
      borderRadiusSM: 6,
      borderRadiusLG: 12,
      lineWidthFocus: 2,
      boxShadowSecondary: read('--shadow-float'),
      motionDurationFast: reducedMotion.get() ? '0.001s' : '0.12s',
      motionDurationMid: reducedMotion.get() ? '0.001s' : '0.15s',
      motionDurationSlow: reducedMotion.get() ? '0.001s' : '0.18s',
    }),
    components: {
      Button: withoutGaps({
        fontWeight: read('--app-font-weight') || 400,
        primaryColor: onFill,
        dangerColor: danger && textColorOn(danger),
        defaultHoverColor: accent,
        defaultHoverBorderColor: accent,
        defaultActiveColor: accent,
        defaultActiveBorderColor: accent,
        defaultShadow: 'none',
        primaryShadow: 'none',
        dangerShadow: 'none',
      }),
      Checkbox: { colorWhite: onFill },
      Radio: { colorWhite: onFill, buttonSolidCheckedColor: onFill },
      Modal: { borderRadiusLG: 16 },
      Input: field,
      InputNumber: field,
      Select: field,
      DatePicker: field,
      Dropdown: { ...accented, ...withoutGaps({ colorTextLightSolid: danger && textColorOn(danger) }) },
      Menu: accented,
      Tabs: accented,
    },
  };
}

/** A token that is present but undefined would blank the kit's own default. */
function withoutGaps<Tokens extends object>(tokens: Tokens): Tokens {
  // Changes the object it was given, so callers must pass a fresh one, as the literals above are.
  // Only undefined values at the top level go; an empty string or 0 stays.
  for (const [name, value] of Object.entries(tokens)) {
    if (value === undefined) Reflect.deleteProperty(tokens, name);
  }
  return tokens;
}
