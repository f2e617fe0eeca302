import { DEFAULT_LANGUAGE, type LocaleTable } from '../../src/common/language.ts';
import { isRecord } from '../../src/common/values.ts';

/** Texts that some tables have never had, and that show in English there. Nothing is added here. */
const UNTRANSLATED = [
  /^conversation\.taskSurface\.(checkpointLoadFailed|nextStage|paused|resume)/,
  /^conversation\.terminal\.(copy|errorOutput|output|showMoreLines|stopping)/,
  /^settings\.media\.admission/,
  /^settings\.memory\./,
  /^update\.errors\.downloadIntegrity/,
];

const PLURAL_ENDING = /_(zero|one|two|few|many|other)$/;
const KEY_PREFIX = /keyPrefix: '([\w.]+)' \}\)/;
/** The first argument of `t`, up to its closing quote or its first placeholder. */
const NAMED_KEY = /\bt\(\s*['`]([\w.-]+)(['`]|\$\{)/g;

/** Keys that the code names and English lacks, and English texts that another table lacks. */
export function findTextFaults(sources: Record<string, string>, tables: Record<string, LocaleTable>): string[] {
  const english = listKeys(tables[DEFAULT_LANGUAGE] ?? {});
  const unknown = Object.entries(sources).flatMap(([path, source]) => {
    if (path.endsWith('.test.ts')) return [];
    const prefix = KEY_PREFIX.exec(source)?.[1];
    return [...source.matchAll(NAMED_KEY)]
      .filter(([, key = '', end]) => {
        const readings = prefix ? [key, `${prefix}.${key}`] : [key];
        if (end !== '${') return !readings.some((reading) => english.has(reading));
        return !english.values().some((known) => readings.some((reading) => known.startsWith(reading)));
      })
      .map(([, key]) => `${path} names the text "${key}", which ${DEFAULT_LANGUAGE}.json lacks.`);
  });
  const untranslated = Object.entries(tables).flatMap(([language, table]) =>
    [...english.difference(listKeys(table))]
      .filter((key) => !UNTRANSLATED.some((pattern) => pattern.test(key)))
      .map((key) => `${language}.json lacks the text "${key}": a new text goes into every table.`),
  );
  return [...unknown, ...untranslated];
}

function listKeys(table: LocaleTable, prefix = '', keys = new Set<string>()): Set<string> {
  for (const [name, value] of Object.entries(table)) {
    const [group = ''] = name.split('.');
    // Behind a group of that name, a key with dots is never found.
    if (group !== name && isRecord(table[group])) continue;
    if (isRecord(value)) listKeys(value, `${prefix}${name}.`, keys);
    else keys.add(prefix + name.replace(PLURAL_ENDING, ''));
  }
  return keys;
}
