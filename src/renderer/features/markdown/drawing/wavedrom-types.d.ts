declare module 'wavedrom' {
  export const waveSkin: unknown;
  export const onml: { stringify(tree: unknown): string };
  export function renderAny(index: number, source: object, skins: unknown): unknown;
}
