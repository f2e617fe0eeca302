import type { KeepAwakeKind, Unsubscribe } from '../types.ts';
import { connectBus } from './bus.ts';
import { type Command, powerShell, startHelper } from './programs.ts';

const TICK_MS = 5_000;
/** A timer that is this late has slept. */
const SLEEP_THRESHOLD_MS = 30_000;
const LOGIN_MANAGER = { destination: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' };

const WINDOWS_STAY_AWAKE = `Add-Type -Namespace Native -Name Power -MemberDefinition '
  [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
[void][Native.Power]::SetThreadExecutionState([uint32]$request.flags)
[void][Console]::In.ReadToEnd()`;
const WINDOWS_FLAGS = { 'prevent-app-suspension': 0x80000001, 'prevent-display-sleep': 0x80000003 };

/** One resume may be told twice, and so may a clock that was set forward. */
export function onSystemResume(listener: () => void): Unsubscribe {
  let lastTickMs = Date.now();
  let isListening = true;

  function tick(hasResumed: boolean): void {
    const hasSlept = Date.now() - lastTickMs > TICK_MS + SLEEP_THRESHOLD_MS;
    lastTickMs = Date.now();
    if (isListening && (hasResumed || hasSlept)) listener();
  }

  const timer = setInterval(() => tick(false), TICK_MS).unref();
  // Linux also tells of short sleeps. Loading the bus client can wait until the application has started.
  let stopWatching: Promise<(() => Promise<void>) | undefined> | undefined;
  const watchTimer = setTimeout(() => {
    if (process.platform === 'linux') stopWatching = watchLoginManager(() => tick(true));
  }, TICK_MS).unref();

  return () => {
    isListening = false;
    clearInterval(timer);
    clearTimeout(watchTimer);
    void stopWatching?.then((stop) => stop?.());
  };
}

async function watchLoginManager(onResume: () => void): Promise<(() => Promise<void>) | undefined> {
  const bus = await connectBus('system');
  await bus
    ?.onSignal(LOGIN_MANAGER, 'PrepareForSleep', ([isFallingAsleep]) => isFallingAsleep || onResume())
    .catch((error: unknown) => console.warn('[runtime] Only long sleeps will be noticed:', error));
  return bus?.[Symbol.asyncDispose];
}

/** The system may refuse, which shows in that it holds no longer. */
export function keepAwake(kind: KeepAwakeKind, appName: string) {
  const helper = startHelper(getKeepAwakeCommand(kind, appName));
  const isHeld = () => helper.pid !== undefined && helper.exitCode === null && helper.signalCode === null;
  return { isHeld, allowSleep: () => void helper.stdin.end() };
}

/** Each keeps the machine awake until its input ends. */
function getKeepAwakeCommand(kind: KeepAwakeKind, appName: string): Command {
  const isForDisplay = kind === 'prevent-display-sleep';
  if (process.platform === 'darwin') return ['caffeinate', isForDisplay ? '-di' : '-i', 'cat'];
  if (process.platform === 'win32') return powerShell(WINDOWS_STAY_AWAKE, { flags: WINDOWS_FLAGS[kind] });
  const what = isForDisplay ? 'idle:sleep' : 'sleep';
  return ['systemd-inhibit', `--what=${what}`, `--who=${appName}`, `--why=${appName}`, 'cat'];
}
