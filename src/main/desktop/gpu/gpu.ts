import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { GpuRecovery } from './recovery.ts';

export function provideGpuStatus(gpu: GpuRecovery): void {
  ipcBridge.application.getGpuStatus.provider(() => ({ success: true, data: gpu.getGpuStatus() }));
  ipcBridge.application.setGpuOverride.provider(({ override }) => {
    const data = gpu.setGpuUserOverride(override);
    // A choice that could not be stored is not worth a restart.
    return { success: data.userOverride === (override ?? null), data };
  });
}
