/** The place of the heading that an address such as "#getting-started" means, or -1. Authors count on these names. */
export function findHeading(titles: readonly string[], name: string): number {
  const counts = new Map<string, number>();
  return titles.findIndex((title) => {
    const base = title
      .trim()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\- ]/gu, '')
      .replaceAll(' ', '-');
    const count = counts.get(base) ?? 0;
    counts.set(base, count + 1);
    return (count > 0 ? `${base}-${count}` : base) === name.toLowerCase();
  });
}
