import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { resolveWorkspaceAssetPath } from './paths.ts';

const ABSOLUTE_ADDRESS = /^(https?:\/\/|data:|\/\/)/i;
const IMAGE = /<img(?<before>(?:\s[^>]*?)?)\ssrc=(?<quote>["'])(?<address>[^>]+?)\k<quote>(?<after>[^>]*)>/gi;
const LINK = /<link(?<before>(?:\s[^>]*?)?)\shref=(?<quote>["'])(?<address>[^>]+?)\k<quote>(?<after>[^>]*)>/gi;
const SCRIPT =
  /<script(?<before>(?:\s[^>]*?)?)\ssrc=(?<quote>["'])(?<address>[^>]+?)\k<quote>(?<after>[^>]*)>(?<end><\/script>)?/gi;
const CSS_URL = /url\(\s*(?<quote>["']?)(?<address>[^"')]+?)\k<quote>\s*\)/gi;
/** Finds whole attributes only: "data-async" is something else. */
const LOAD_TIMING = /\s+(defer|async)(=("[^"]*"|'[^']*'|\S*))?(?=\s|$)/gi;

type Reader = (request: { path: string; workspace?: string }) => Promise<string | null>;

interface Found {
  path: string;
  before: string;
  after: string;
}

export function hasRelativeAssets(html: string): boolean {
  return [IMAGE, LINK, SCRIPT].some((pattern) =>
    [...html.matchAll(pattern)].some(({ groups }) => !ABSOLUTE_ADDRESS.test(groups?.address ?? '')),
  );
}

/** For a frame that cannot reach the document's folder. An asset that cannot be read keeps its tag. */
export async function inlineWorkspaceAssets(
  html: string,
  documentPath: string,
  workspace?: string,
  onRead?: (path: string) => void,
  read: Record<'image' | 'text', Reader> = {
    image: ipcBridge.fs.getImageBase64.invoke,
    text: ipcBridge.fs.readFile.invoke,
  },
): Promise<string> {
  /** One read at a time. The text is put together piece by piece, so what is inserted is never searched again. */
  async function replaceEach(
    text: string,
    {
      pattern,
      what,
      from = documentPath,
      isWanted,
    }: { pattern: RegExp; what: string; from?: string; isWanted?(match: RegExpExecArray): boolean },
    inline: (found: Found) => Promise<string | null>,
  ): Promise<string> {
    let result = '';
    let position = 0;
    for (const match of text.matchAll(pattern)) {
      const { address = '', before = '', after = '' } = match.groups ?? {};
      if (ABSOLUTE_ADDRESS.test(address) || address.startsWith('#') || isWanted?.(match) === false) continue;
      try {
        const path = resolveWorkspaceAssetPath(from, toPath(address), workspace);
        onRead?.(path);
        const inlined = await inline({ path, before, after });
        if (inlined === null) continue;
        result += text.slice(position, match.index) + inlined;
        position = match.index + match[0].length;
      } catch (error) {
        console.warn(`[HTMLRenderer] Failed to inline ${what}:`, address, error);
      }
    }
    return result + text.slice(position);
  }

  const withImages = await replaceEach(html, { pattern: IMAGE, what: 'image' }, async ({ path, before, after }) => {
    const data = await read.image({ path, workspace });
    return data ? `<img${before} src="${data}"${after}>` : null;
  });

  const withStyles = await replaceEach(
    withImages,
    { pattern: LINK, what: 'CSS', isWanted: isStylesheet },
    async ({ path: from, before, after }) => {
      const css = await read.text({ path: from, workspace });
      if (!css) return null;
      const complete = await replaceEach(css, { pattern: CSS_URL, what: 'CSS resource', from }, async ({ path }) => {
        const data = await read.image({ path, workspace });
        return data ? `url("${data}")` : null;
      });
      // A style that is meant for paper keeps its `media`, or it would change the screen.
      const [media = ''] = /\smedia=("[^"]*"|'[^']*')/i.exec(before + after) ?? [];
      return `<style${media}>${complete.replace(/<\/(style)/gi, '<\\/$1')}</style>`;
    },
  );

  const isEmpty = ({ groups }: RegExpExecArray) => groups?.end !== undefined;
  // A script without an address cannot be deferred, and would run before the elements that it looks for.
  let deferred = '';
  const withScripts = await replaceEach(
    withStyles,
    { pattern: SCRIPT, what: 'script', isWanted: isEmpty },
    async ({ path, before, after }) => {
      const code = await read.text({ path, workspace });
      if (!code) return null;
      const attributes = before + after;
      const script = `<script${attributes.replace(LOAD_TIMING, '')}>${code.replace(/<\/(script)/gi, '<\\/$1')}</script>`;
      if (!/\sdefer(?![\w-])/i.test(attributes)) return script;
      deferred += script;
      return '';
    },
  );
  return withScripts + deferred;
}

function isStylesheet({ 0: tag, groups }: RegExpExecArray): boolean {
  return /\srel=["']stylesheet["']/i.test(tag) || /^[^?#]*\.css($|[?#])/.test(groups?.address ?? '');
}

function toPath(address: string): string {
  const path = address.replace(/[?#].*/s, '');
  try {
    return decodeURIComponent(path);
  } catch {
    // A "%" that begins no escape is part of the name.
    return path;
  }
}
