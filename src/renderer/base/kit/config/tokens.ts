import { type MappingAlgorithm, type ThemeConfig, theme } from 'antd';
import { useLayoutEffect, useState } from 'react';
import { withoutAbsent } from '../../../../common/values.ts';
import { reducedMotion, touchScreen } from '../../platform/media-query.ts';
import { getDocumentTheme, onDocumentLookChange } from '../../theme/document-theme.ts';
import { textColorOn, tint, toHexColor } from './color.ts';

/** The browser cuts lines to whole pixels, and at the standard zoom of 95 % would leave none of one. */
const FIELD_RING_PX = 1.1;
/** Fills primary buttons, unless the theme brings an accent of its own. */
const KIT_PRIMARY = '#4E5969';

/** The kit's dark algorithm dims the colours that it is given, but a dark theme's are made for the dark already. */
const darkAlgorithm: MappingAlgorithm = (seed, map) => {
  const { colorPrimary, colorSuccess, colorWarning, colorError, colorInfo, colorLink } = seed;
  const given = { colorPrimary, colorSuccess, colorWarning, colorError, colorInfo, colorLink };
  return { ...theme.darkAlgorithm(seed, map), ...given };
};

/** The page's computed theme as plain values: the kit derives shades from them, which it cannot do from `var()`. */
export function useKitTokens(): ThemeConfig {
  const [config, setConfig] = useState(readKitTheme);
  useLayoutEffect(() => {
    function refresh(): void {
      const next = readKitTheme();
      // A new object makes the kit compute all its styles again.
      setConfig((current) => (isSameTheme(current, next) ? current : next));
    }
    const stops = [onDocumentLookChange(refresh), reducedMotion.subscribe(refresh), touchScreen.subscribe(refresh)];
    refresh();
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return config;
}

export function readPrimaryButtonColors() {
  const style = getComputedStyle(document.documentElement);
  const read = (name: string) => style.getPropertyValue(name).trim();
  const hasOwnAccent = read('--primary') !== read('--stock-primary');
  const fill = (hasOwnAccent && toHexColor(read('--primary'))) || KIT_PRIMARY;
  return { fill, text: textColorOn(fill) };
}

function isSameTheme(one: ThemeConfig, other: ThemeConfig): boolean {
  return one.algorithm === other.algorithm && JSON.stringify(one) === JSON.stringify(other);
}

/** Absent tokens are left out: one that is present but undefined would blank the kit's own default. */
function readKitTheme(): ThemeConfig {
  const style = getComputedStyle(document.documentElement);
  const read = (name: string) => style.getPropertyValue(name).trim();
  const color = (name: string) => toHexColor(read(name));
  const fontSize = Number.parseFloat(read('--app-font-size')) || 14;
  const controlHeight = Math.max(Number.parseFloat(read('--row-height')) || 32, Math.round(fontSize * 1.5) + 8);

  const accent = color('--primary');
  const { fill, text: onFill } = readPrimaryButtonColors();
  const onAccent = accent && textColorOn(accent);
  const danger = color('--danger');
  const onDanger = danger && textColorOn(danger);
  // On a dark page the kit's primary is too dim for text, for thin lines and for telling on from off.
  const accented = withoutAbsent({ colorPrimary: accent, colorPrimaryHover: accent, colorPrimaryActive: accent });
  // With the border it makes a ring of two pixels, by which a field in use differs from one under the pointer.
  const ringOf = (ring: string | undefined) => ring && `0 0 0 ${FIELD_RING_PX}px ${ring}`;
  const field = withoutAbsent({
    hoverBorderColor: accent,
    activeBorderColor: accent,
    activeShadow: ringOf(accent),
    errorActiveShadow: ringOf(danger),
  });

  return {
    algorithm: getDocumentTheme() === 'dark' ? darkAlgorithm : theme.defaultAlgorithm,
    // Users' own CSS relies on class names that stay the same.
    hashed: false,
    token: withoutAbsent({
      ...withTints('colorPrimary', fill),
      colorPrimaryBorder: accent,
      colorLink: color('--info'),
      ...withTints('colorSuccess', color('--success')),
      ...withTints('colorWarning', color('--warning')),
      ...withTints('colorError', danger),
      ...withTints('colorInfo', color('--info')),
      colorText: color('--text-primary'),
      colorTextSecondary: color('--text-secondary'),
      colorTextTertiary: color('--text-secondary'),
      colorTextQuaternary: color('--text-disabled'),
      colorTextPlaceholder: color('--text-secondary'),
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
      lineWidthFocus: 2.2,
      boxShadow: read('--shadow-float'),
      boxShadowSecondary: read('--shadow-float'),
      motionDurationFast: reducedMotion.get() ? '0.001s' : '0.12s',
      motionDurationMid: reducedMotion.get() ? '0.001s' : '0.15s',
      motionDurationSlow: reducedMotion.get() ? '0.001s' : '0.18s',
    }),
    components: {
      Button: withoutAbsent({
        fontWeight: read('--app-font-weight') || 400,
        primaryColor: onFill,
        dangerColor: onDanger,
        defaultHoverColor: accent,
        defaultHoverBorderColor: accent,
        defaultActiveColor: accent,
        defaultActiveBorderColor: accent,
        defaultShadow: 'none',
        primaryShadow: 'none',
        dangerShadow: 'none',
      }),
      Checkbox: withoutAbsent({ ...accented, colorWhite: onAccent, colorBorder: color('--bg-6'), borderRadiusSM: 4 }),
      Radio: withoutAbsent({
        ...accented,
        colorWhite: onAccent,
        buttonSolidCheckedColor: onAccent,
        colorBorder: color('--bg-6'),
      }),
      Alert: { withDescriptionPadding: '12px 16px', fontSizeLG: fontSize, marginXS: 4 },
      Switch: withoutAbsent({ ...accented, handleBg: onAccent, ...getSwitchSize(fontSize) }),
      Progress: withoutAbsent({ defaultColor: accent }),
      Tooltip: { fontSize: Math.round((fontSize * 12) / 14), controlHeight: 24, paddingSM: 8, borderRadius: 6 },
      Modal: { borderRadiusLG: 16 },
      // Above notices (2050), which may stay for long and lie where a phone shows toasts.
      Message: { zIndexPopup: 2060 },
      Input: field,
      InputNumber: field,
      Select: withoutAbsent({ ...field, activeOutlineColor: accent, controlOutlineWidth: FIELD_RING_PX }),
      DatePicker: field,
      Dropdown: withoutAbsent({ ...accented, colorTextLightSolid: onDanger }),
      Menu: accented,
      Tabs: accented,
    },
  };
}

/** One size for rows, cards and forms. The kit's own two are too large for a row and too small to hit. */
function getSwitchSize(fontSize: number) {
  const trackHeight = Math.round((fontSize * 20) / 14);
  return { trackHeight, handleSize: trackHeight - 4, trackMinWidth: trackHeight * 2 - 4 };
}

/** The light shades that the kit derives from deep colours like ours are muddy. */
function withTints(name: string, color: string | undefined): Record<string, string> {
  if (!color) return {};
  return {
    [name]: color,
    [`${name}Bg`]: tint(color, 0.09),
    [`${name}BgHover`]: tint(color, 0.16),
    [`${name}Border`]: tint(color, 0.3),
  };
}
