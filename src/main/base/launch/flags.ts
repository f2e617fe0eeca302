export const isE2ETestMode = process.env.KESTUI_E2E_TEST === '1';
export const isHiddenE2E = isE2ETestMode && process.env.KESTUI_E2E_HIDDEN === '1';

export const mode = readMode();

/** The account edition. Not a constant, because a release's own settings enter the environment after this file loads. */
export function isCommercialWorkspace(): boolean {
  return process.env.ORVEL_COMMERCIAL_ENABLED === '1';
}

export function hasCommand(argument: string): boolean {
  return process.argv.includes(argument);
}

export function hasSwitch(flag: string): boolean {
  return hasCommand(`--${flag}`);
}

/** From "--flag=value" or "--flag value". */
export function getSwitchValue(flag: string, args: readonly string[] = process.argv): string | undefined {
  const prefix = `--${flag}=`;
  const joined = args.find((argument) => argument.startsWith(prefix));
  if (joined) return joined.slice(prefix.length);
  const next = args.includes(`--${flag}`) ? args[args.indexOf(`--${flag}`) + 1] : undefined;
  return next && !next.startsWith('--') ? next : undefined;
}

function readMode(): 'desktop' | 'webui' | 'resetpass' {
  if (hasCommand('--resetpass')) return 'resetpass';
  return hasSwitch('webui') ? 'webui' : 'desktop';
}
