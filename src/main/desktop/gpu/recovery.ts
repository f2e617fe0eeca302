import type { GpuOverride, GpuStatus } from '../../../common/records/application.ts';
import type { ProcessExit } from '../../../runtime/index.ts';
import { readStateFile, writeStateFile } from '../../base/files/state-file.ts';

const GPU_CRASH_THRESHOLD = 3;
const GPU_CRASH_RESET_MS = 7 * 24 * 60 * 60 * 1_000;
const NO_CRASHES = { crashCount: 0, disableHardwareAcceleration: false };

interface GpuConfig {
  userOverride?: GpuOverride;
  disableHardwareAcceleration: boolean;
  crashCount: number;
  lastCrashAt?: number;
}

export type GpuRecovery = ReturnType<typeof createGpuRecovery>;

/** Counts the crashes of the GPU process in `file`, and decides whether a launch may use the GPU. */
export function createGpuRecovery(file: string, now = Date.now) {
  /** Right before the browser starts. */
  function applyGpuRecoveryFlags(): { disablesGpu: boolean } {
    const config = readConfig(file);
    const { userOverride, disableHardwareAcceleration, crashCount, lastCrashAt } = config;
    if (userOverride === 'force-off') console.info('[GPU] hardware acceleration disabled (user override)');
    if (userOverride) return { disablesGpu: userOverride === 'force-off' };

    if (lastCrashAt !== undefined && Math.abs(now() - lastCrashAt) > GPU_CRASH_RESET_MS) {
      if (disableHardwareAcceleration || crashCount > 0) {
        writeConfig(file, { ...config, ...NO_CRASHES });
        console.info('[GPU] crash counter reset (no recent GPU crashes)');
      }
      return { disablesGpu: false };
    }
    if (disableHardwareAcceleration) {
      console.info(`[GPU] hardware acceleration disabled (auto, after ${crashCount} consecutive GPU crashes)`);
    }
    return { disablesGpu: disableHardwareAcceleration };
  }

  function countCrash({ reason, exitCode }: ProcessExit): void {
    const config = readConfig(file);
    const crashCount = config.crashCount + 1;
    const cause = `(reason=${reason}, exitCode=${exitCode})`;
    if (crashCount >= GPU_CRASH_THRESHOLD && config.userOverride !== 'force-on') {
      config.disableHardwareAcceleration = true;
      console.warn(
        `[GPU] crashed ${crashCount} times ${cause}; hardware acceleration will be disabled on next launch.`,
      );
    } else {
      console.warn(`[GPU] crashed ${crashCount}/${GPU_CRASH_THRESHOLD} ${cause}`);
    }
    writeConfig(file, { ...config, crashCount, lastCrashAt: now() });
  }

  function getGpuStatus(): GpuStatus {
    const { userOverride = null, disableHardwareAcceleration, crashCount, lastCrashAt = null } = readConfig(file);
    return { userOverride, autoDisabled: disableHardwareAcceleration, crashCount, lastCrashAt };
  }

  function setGpuUserOverride(override: GpuOverride | null): GpuStatus {
    writeConfig(file, { ...readConfig(file), ...NO_CRASHES, userOverride: override ?? undefined });
    return getGpuStatus();
  }

  return { applyGpuRecoveryFlags, countCrash, getGpuStatus, setGpuUserOverride };
}

function readConfig(file: string): GpuConfig {
  const { userOverride, disableHardwareAcceleration, crashCount, lastCrashAt } = readStateFile(file);
  return {
    userOverride: userOverride === 'force-on' || userOverride === 'force-off' ? userOverride : undefined,
    disableHardwareAcceleration: disableHardwareAcceleration === true,
    crashCount: typeof crashCount === 'number' ? crashCount : 0,
    lastCrashAt: typeof lastCrashAt === 'number' ? lastCrashAt : undefined,
  };
}

function writeConfig(file: string, config: GpuConfig): void {
  try {
    writeStateFile(file, config);
  } catch (error) {
    console.error('[GPU] Failed to write gpu config:', error);
  }
}
