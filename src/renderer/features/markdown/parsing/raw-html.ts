import rehypeRaw from 'rehype-raw';
import rehypeSanitize, { defaultSchema, type Options } from 'rehype-sanitize';
import type { PluggableList } from 'unified';
import { DOCUMENT_ID_PREFIX } from './addresses.ts';

const SCHEMA: Options = {
  ...defaultSchema,
  attributes: { ...defaultSchema.attributes, code: [['className', /^language-./, 'math-inline', 'math-display']] },
  strip: ['script', 'style'],
  // `filterAddress` judges these afterwards, and knows a drive letter from a scheme.
  protocols: { ...defaultSchema.protocols, href: null, src: null },
  // Ids inside a shadow root hide nothing of the page, and footnotes need theirs unchanged.
  clobber: [],
};

export const RAW_HTML_PLUGINS: PluggableList = [rehypeRaw, [rehypeSanitize, SCHEMA]];

/** In the page itself an id could hide one of ours, so there it gets a prefix. */
export const markdownPreviewRehypePlugins: PluggableList = [
  rehypeRaw,
  [rehypeSanitize, { ...SCHEMA, clobber: defaultSchema.clobber, clobberPrefix: DOCUMENT_ID_PREFIX }],
];
