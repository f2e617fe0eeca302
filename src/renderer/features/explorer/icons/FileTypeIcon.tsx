/*
 * Draws the icon of a file or folder as an image, recoloured unless the theme is dark.
 */
import { icons as iconSet } from '@iconify-json/catppuccin';
import { useDocumentTheme } from '../../../base/theme/document-theme.ts';
import { getFileIconName } from './icon-names.ts';

/** The package has the set's dark flavour. Its light one is the same drawings in these colours. */
const LIGHT_COLORS: Record<string, string> = {
  '#8aadf4': '#1e66f5',
  '#eed49f': '#df8e1d',
  '#91d7e3': '#04a5e5',
  '#f5a97f': '#fe640b',
  '#cad3f5': '#4c4f69',
  '#c6a0f6': '#8839ef',
  '#f5bde6': '#ea76cb',
  '#a6da95': '#40a02b',
  '#7dc4e4': '#209fb5',
  '#ed8796': '#d20f39',
  '#ee99a0': '#e64553',
  '#8087a2': '#8c8fa1',
  '#f0c6c6': '#dd7878',
};

export function FileTypeIcon({ name, isFile, expanded }: { name: string; isFile: boolean; expanded?: boolean }) {
  const icon = isFile ? getFileIconName(name) : expanded ? 'folder-open' : 'folder';
  // An icon that the set lacks gives an empty picture of the same size.
  const dark = iconSet.icons[icon]?.body ?? '';
  // `#8aadf4` becomes `#1e66f5`; a colour missing from the table stays as it is.
  const body = useDocumentTheme() === 'dark' ? dark : dark.replace(/#\w{6}/g, (color) => LIGHT_COLORS[color] ?? color);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">${body}</svg>`;
  // The SVG has to be encoded, since the bare `#` of a colour would end the data URL's content.
  return <img src={`data:image/svg+xml,${encodeURIComponent(svg)}`} width={16} height={16} alt="" draggable={false} />;
}
