import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import type { TestContext } from 'node:test';

/** Until the end of the test, this process finds the machine in a network where it has this address. */
export function moveToNetwork(t: TestContext, address: string): void {
  const wireless = { address, family: 'IPv4', internal: false, netmask: '', mac: '', cidr: null } as const;
  const { mock } = t.mock.method(os, 'networkInterfaces', () => ({ wireless: [wireless] }));
  syncBuiltinESMExports();
  t.after(() => {
    mock.restore();
    syncBuiltinESMExports();
  });
}
