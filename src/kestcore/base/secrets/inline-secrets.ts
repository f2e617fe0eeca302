import { isMasked, type SealedValues } from './service.ts';

/** Gives what is to stand in the place of a secret. `name` stays the same when other arguments come or go. */
export type ReplaceSecret = (value: string, name: string) => string;

const SECRET_NAME = '[\\w.-]*(?:key|token|secret|password|passwd|pwd|auth|authorization|bearer|header|signature)';
const SECRET_FIELD = new RegExp(`^${SECRET_NAME}$`, 'i');
const SECRET_FLAG = new RegExp(`^-${SECRET_NAME}$`, 'i');
const SECRET_ASSIGNMENT = new RegExp(`^(${SECRET_NAME})=(.+)$`, 'is');
const SECRET_PARAMETER = new RegExp(`(?<=[?&])(${SECRET_NAME}|ak)=([^&#\\s]+)`, 'gi');
const WORD = /(?:"[^"]*"|'[^']*'|\S)+/g;
const URL_PASSWORD = /(:\/\/[^/\s:@]*:)([^/\s]+)(?=@)/g;
const URL_PATH_PART = /(?<=:\/\/[^\s?#]*\/)[^\s/?#]+/g;
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

export function isSecretName(name: string): boolean {
  return SECRET_FIELD.test(name);
}

/** Arguments and addresses must stay readable, so only what is named as a secret, or looks like one, counts as one. */
export function replaceInArguments(args: readonly string[], replace: ReplaceSecret): string[] {
  const replaceNext = numbering(replace);
  return args.map((arg, index) => {
    const flag = args[index - 1] ?? '';
    if (SECRET_FLAG.test(flag) && !arg.startsWith('--')) return replaceNext(arg, flag);
    const [, name, value] = SECRET_ASSIGNMENT.exec(arg) ?? [];
    if (name && value) return `${name}=${replaceNext(value, name)}`;
    if (looksLikeKey(arg)) return replaceNext(arg, /^-[\w-]+$/.test(flag) ? flag : 'argument');
    return replaceInText(arg, replaceNext);
  });
}

/** For a command that is written with its arguments in one line. */
export function replaceInCommandLine(line: string, replace: ReplaceSecret): string {
  const words = (line.match(WORD) ?? []).map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, '$1$2'));
  const replaced = replaceInArguments(words, replace);
  let index = -1;
  return line.replace(WORD, (written) => {
    const word = replaced[++index] ?? written;
    if (word === words[index]) return written;
    return /[\s'"]/.test(word) ? JSON.stringify(word) : word;
  });
}

export function replaceInAddress(url: string, replace: ReplaceSecret): string {
  return replaceInText(url, numbering(replace));
}

/** Replaces the named secrets of an address whose path is none, such as a model service's. */
export function replaceNamedInAddress(url: string, replace: ReplaceSecret): string {
  return replaceNamed(url, numbering(replace));
}

/** Gives stored secrets the names that they have among edited `values`, in which masks stand for them. */
export function followMasks(values: Record<string, string>, stored: SealedValues): SealedValues {
  const followed = Object.keys(values).flatMap((name) => {
    const kept = stored[findFormerName(name, values, stored) ?? ''];
    return kept ? [[name, kept] as const] : [];
  });
  return Object.fromEntries(followed);
}

/** The numbers of a repeated flag shift when one goes or comes, so its secrets are known by their masks. */
function findFormerName(name: string, values: Record<string, string>, stored: SealedValues): string | undefined {
  const isOfFlag = (other: string) => withoutNumber(other) === withoutNumber(name);
  const [now, before] = [Object.keys(values).filter(isOfFlag), Object.keys(stored).filter(isOfFlag)];
  const alikeNow = now.filter((other) => values[other] === values[name]);
  const alikeBefore = before.filter((other) => stored[other]?.mask === values[name]);
  if (alikeBefore.length === 1) return alikeBefore[0];
  // All short secrets have the same mask.
  if (alikeBefore.length === alikeNow.length) return alikeBefore[alikeNow.indexOf(name)];
  // Then one was typed anew. Where one has gone instead, nobody can tell which, and the others are asked for.
  return now.length === before.length ? name : undefined;
}

function replaceInText(text: string, replace: ReplaceSecret): string {
  return replaceNamed(
    text.replace(URL_PATH_PART, (part) => (looksLikeKey(part) ? replace(part, 'path') : part)),
    replace,
  );
}

function replaceNamed(text: string, replace: ReplaceSecret): string {
  return text
    .replace(URL_PASSWORD, (_, lead: string, password: string) => lead + replace(password, 'password'))
    .replace(SECRET_PARAMETER, (_, name: string, value: string) => `${name}=${replace(value, name)}`);
}

/** Many services take their key as a part of the path, and some programs as a plain argument. */
function looksLikeKey(word: string): boolean {
  if (isMasked(word) || UUID.test(word)) return true;
  const runs = /^[\w.~=-]+$/.test(word) ? (word.match(/[a-z\d]{16,}/gi) ?? []) : [];
  // Names have digits too, but neither in several places nor among letters of both cases.
  return runs.some((run) => /\d\D+\d\D+\d/.test(run) || [/\d/, /[a-z]/, /[A-Z]/].every((kind) => kind.test(run)));
}

const withoutNumber = (name: string) => name.replace(/\(\d+\)$/, '');

/** A flag may come twice. The blank also keeps these names apart from those of variables and headers. */
function numbering(replace: ReplaceSecret): ReplaceSecret {
  const counts = new Map<string, number>();
  return (value, name) => {
    counts.set(name, (counts.get(name) ?? 0) + 1);
    return replace(value, `${name} (${counts.get(name)})`);
  };
}
