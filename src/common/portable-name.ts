const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Whether every system takes this as the name of one file or folder, and as nothing else. */
export function isPortableName(name: string): boolean {
  const hasControlCharacter = [...name].some((character) => character < ' ');
  return name !== '' && !hasControlCharacter && !/[<>:"/\\|?*]|[. ]$/.test(name) && !DEVICE_NAME.test(name);
}
