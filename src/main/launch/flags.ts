export const isE2ETestMode = process.env.KESTUI_E2E_TEST === '1';
export const isHiddenE2E = isE2ETestMode && process.env.KESTUI_E2E_HIDDEN === '1';

export function hasCommand(argument: string): boolean {
  return process.argv.includes(argument);
}
