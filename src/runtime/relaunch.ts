// Run as a process of its own. Its input ends when the application's process does, which has then let go of its
// single-instance lock; only now can the successor take it.
import { spawn } from 'node:child_process';

process.stdin.resume().once('close', () => {
  spawn(process.execPath, process.argv.slice(2), { detached: true, stdio: 'ignore', windowsHide: true }).unref();
});
