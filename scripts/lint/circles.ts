import { posix } from 'node:path';
import { groupOf } from './layout.ts';

/** Each file with the files of ours that it imports. */
export type ImportGraph = ReadonlyMap<string, readonly string[]>;

/** One sentence for each circle of files, and for each circle among the folders of a tier or of the host. */
export function findCircleFaults(imports: ImportGraph): string[] {
  const amongFiles = findCircles(imports).map(
    (circle) => `Files import each other (${circle.join(' → ')}): move what they share into a file of its own.`,
  );
  return [...amongFiles, ...findFolderFaults(imports)];
}

function findFolderFaults(imports: ImportGraph): string[] {
  const folders = new Map<string, string[]>();
  const examples = new Map<string, string[]>();
  for (const [path, targets] of imports) {
    const from = groupOf(path);
    for (const target of targets) {
      const to = groupOf(target);
      if (!from || !to || from === to || posix.dirname(from) !== posix.dirname(to)) continue;
      folders.set(from, [...new Set(folders.get(from)).add(to)]);
      examples.set(`${from} ${to}`, [...(examples.get(`${from} ${to}`) ?? []), `${path} imports ${target}`]);
    }
  }
  return findCircles(folders).map((circle) =>
    [
      `Folders import each other (${circle.join(' → ')}): move what they share down, or pass it in as a parameter.`,
      // A busy direction is the intended one; the import to mend is among the few.
      ...circle.slice(1).flatMap((to, index) => examples.get(`${circle[index]} ${to}`)?.slice(0, 3) ?? []),
    ].join('\n  '),
  );
}

/** Each circle ends with the node that it begins with. */
function findCircles(graph: ImportGraph): string[][] {
  const circles: string[][] = [];
  const finished = new Set<string>();
  const trail: string[] = [];

  function visit(node: string): void {
    if (finished.has(node)) return;
    if (trail.includes(node)) {
      circles.push([...trail.slice(trail.indexOf(node)), node]);
      return;
    }
    trail.push(node);
    for (const next of graph.get(node) ?? []) visit(next);
    trail.pop();
    finished.add(node);
  }

  for (const node of graph.keys()) visit(node);
  return circles;
}
