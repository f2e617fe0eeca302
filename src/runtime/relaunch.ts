// Run as a process of its own. Its input ends when the application's process does, which has then let go of its
// single-instance lock; only now can the successor take it.
import { spawn } from 'node:child_process';

const [program = '', ...args] = process.argv.slice(2);

process.stdin.resume().once('close', () => {
  spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
});
