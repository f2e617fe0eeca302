import { ipcBridge } from '../../../common/api/ipc-bridge.ts';

/** With no account service, the person at this computer is the user: always signed in, also after a sign-out. */
export function provideLocalAccount(): void {
  ipcBridge.rezuAccount.current.provider(() => ({ success: true, commercial: false }));
  ipcBridge.rezuAccount.logout.provider(() => ({ success: true, local: true }));
}
