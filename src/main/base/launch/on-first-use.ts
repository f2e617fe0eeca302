/** Something that is made when it is first asked for. A failed attempt is forgotten, so that the next tries again. */
export function onFirstUse<Thing>(make: () => Promise<Thing>) {
  let made: Promise<Thing> | undefined;
  return {
    get(): Promise<Thing> {
      made ??= make().catch((error: unknown) => {
        made = undefined;
        throw error;
      });
      return made;
    },
    /** Nothing when it was never made; who asked for it has heard why. */
    peek: async (): Promise<Thing | undefined> => made?.catch(() => undefined),
  };
}
