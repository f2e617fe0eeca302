import { styleText } from 'node:util';
import { errorMessage } from '../../common/values.ts';
import type { Lifecycle } from '../../runtime/index.ts';
import { getSwitchValue } from '../base/launch/flags.ts';
import { ensureAdminUserOnce, fetchAdministrator, resetAdminPassword } from '../services/webui/administrator.ts';
import { startHost } from './start.ts';

const STYLES = { info: 'cyan', success: 'green', value: 'bold', warning: 'yellow', error: 'red' } as const;

export async function runPasswordReset(lifecycle: Lifecycle): Promise<void> {
  // The password would be lost among the lines of the start and the quit. They still reach the log file.
  console.info = () => {};
  const { backend, backendStart, cleanUpOnQuit } = await startHost(lifecycle);
  cleanUpOnQuit();
  await backendStart;
  try {
    if (!backend.isReady()) throw new Error('Backend did not start — cannot reset password');
    await ensureAdminUserOnce();
    await resetPasswordCLI(getSwitchValue('resetpass') ?? (await fetchAdministrator()).username);
    lifecycle.quit();
  } catch (error) {
    print('error', errorMessage(error) || 'Password reset failed');
    lifecycle.quit(1);
  }
}

async function resetPasswordCLI(username: string): Promise<void> {
  print('info', `Target user: ${username} (advisory — operates on system_default_user)`);
  const outcome = await resetAdminPassword();
  if ('status' in outcome) throw new Error(`reset-password failed (${outcome.status}): ${outcome.text}`);
  if (!outcome.password) throw new Error('reset-password returned no new_password');
  print('success', 'Password reset successfully.');
  print('info', 'New password:');
  print('value', `${outcome.password}\n`);
  print('warning', 'Please change this password after next login.');
}

/** Past the console, whose lines are copied to the log. */
function print(level: keyof typeof STYLES, text: string): void {
  const stream = level === 'error' ? process.stderr : process.stdout;
  stream.write(`${styleText(STYLES[level], text, { stream })}\n`);
}
