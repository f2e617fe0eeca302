/** The tiers of the large processes, from the highest down. */
const TIERS: Record<string, readonly string[]> = {
  main: ['modes', 'desktop', 'services', 'backend', 'base'],
  renderer: ['app', 'pages', 'features', 'state', 'base'],
  kestcore: ['drivers', 'running', 'data', 'base'],
};

/** Where a file stands. An entry has no tier, and a file at the top of its tier has no folder. */
interface Place {
  process: string;
  tier: string | undefined;
  folder: string | undefined;
  isInSubfolder: boolean;
}

/** What to do about a file in a folder that is no tier, if it is in one. */
export function judgePlace(path: string): string | undefined {
  const { process, tier } = placeOf(path);
  const tiers = TIERS[process];
  return tiers && tier && !tiers.includes(tier) ? `move it into one of ${tiers.join(', ')}` : undefined;
}

/** What to do about an import that goes against the tiers, if it does. */
export function judgeDirection(path: string, target: string): string | undefined {
  const [from, to] = [placeOf(path), placeOf(target)];
  const tiers = TIERS[from.process];
  if (!tiers || from.process !== to.process) return undefined;

  if (tiers.indexOf(to.tier ?? '') < tiers.indexOf(from.tier ?? '')) {
    return `${to.tier ?? 'the entry'} stands above ${from.tier}; move what you need down, or have it passed in`;
  }
  if (from.process !== 'renderer' || (from.tier === to.tier && from.folder === to.folder)) return undefined;
  if (from.tier === 'pages' && to.tier === 'pages') {
    return 'a page never imports another page; move what both need down to features, state or base';
  }
  return to.isInSubfolder
    ? `the subfolders of ${to.tier}/${to.folder} are private; use a file at its top, or move this one there`
    : undefined;
}

/** The folder that must form no circle with its siblings, if the file is in one. */
export function groupOf(path: string): string | undefined {
  const parts = path.split('/');
  const depth = TIERS[parts[1] ?? ''] ? 4 : 3;
  return parts[0] === 'src' && parts.length > depth ? parts.slice(0, depth).join('/') : undefined;
}

function placeOf(path: string): Place {
  const [, process = '', tier, folder, subfolder] = path.split('/').slice(0, -1);
  return { process, tier, folder, isInSubfolder: subfolder !== undefined };
}
