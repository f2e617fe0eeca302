import { spawnSync } from 'node:child_process';

const SYSCTL_LIMIT_MS = 2_000;

export interface StartupMachine {
  isPackaged: boolean;
  platform?: string;
  arch?: string;
  readKernelSetting?(name: string): string | undefined;
}

export interface ArchitectureMismatch {
  stage: 'startup_architecture_check';
  platform: 'darwin';
  isPackaged: true;
  packageArch: string;
  deviceArch: 'arm64';
  expectedDownloadArch: 'arm64';
  isRosettaTranslated: boolean;
}

/** Refuses an Intel package on Apple silicon, so that the user is told to download the right one. */
export function assertStartupArchitecture(machine: StartupMachine): void {
  const details = detectStartupArchitectureMismatch(machine);
  if (details) throw Object.assign(new Error('This package was built for another processor'), { details });
}

export function detectStartupArchitectureMismatch(machine: StartupMachine): ArchitectureMismatch | undefined {
  const { isPackaged, platform = process.platform, arch = process.arch, readKernelSetting = readSysctl } = machine;
  if (!isPackaged || platform !== 'darwin' || arch !== 'x64') return undefined;

  const isOn = (name: string) => readKernelSetting(name)?.trim() === '1';
  const isRosettaTranslated = isOn('sysctl.proc_translated');
  if (!isRosettaTranslated && !isOn('hw.optional.arm64')) return undefined;
  return {
    stage: 'startup_architecture_check',
    platform,
    isPackaged,
    packageArch: arch,
    deviceArch: 'arm64',
    expectedDownloadArch: 'arm64',
    isRosettaTranslated,
  };
}

function readSysctl(name: string): string | undefined {
  const result = spawnSync('/usr/sbin/sysctl', ['-in', name], { encoding: 'utf8', timeout: SYSCTL_LIMIT_MS });
  return result.status === 0 ? result.stdout : undefined;
}
