import type { Implementation } from '@agentclientprotocol/sdk/unstable';
import type { TipsMessageContent } from '../../../../common/records/tip.ts';

/** For an agent's program of another release than the one we have tried. A mere patch is not worth a word. */
export function versionTip(program: Implementation, verified: string | undefined): TipsMessageContent | undefined {
  const { name: cli, version: reported } = program;
  const [installed, tried] = [releaseOf(reported), releaseOf(verified)];
  if (!verified || !installed || !tried || installed === tried) return undefined;
  const told = {
    params: { cli, reported, verified },
    content: `${cli} ${reported} is installed; ${verified} has been verified.`,
  };
  return installed.localeCompare(tried, 'en', { numeric: true }) < 0
    ? { ...told, type: 'warning', code: 'CLI_VERSION_OLDER' }
    : { ...told, type: 'info', code: 'CLI_VERSION_NEWER' };
}

function releaseOf(version = ''): string | undefined {
  return /\d+\.\d+/.exec(version)?.[0];
}
