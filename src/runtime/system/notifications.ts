/*
 * Shows a desktop notification by each platform's own means: a script on macOS, a PowerShell
 * helper on Windows, a D-Bus call elsewhere. The macOS script is awaited, but the Windows helper
 * is only started, so true means no more than that there. On Linux the calls share one bus
 * connection and one map of click handlers, which the server's signals look up and clear.
 */
import type { NotificationOptions } from '../types.ts';
import { type Bus, connectBus, type Service } from './bus.ts';
import { macScript, powerShell, run, startHelper } from './programs.ts';

const NOTIFICATIONS: Service = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
/**
 * In the freedesktop specification, -1 leaves the time on screen to the server.
 */
const DEFAULT_EXPIRY = -1;

const MAC_NOTIFICATION = 'app.displayNotification(request.body, { withTitle: request.title });';

// A toast proper needs an installed application's identity; Windows shows an icon's balloon as one, and tells of clicks.
const WINDOWS_NOTIFICATION = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.SystemIcons]::Information
if ($request.iconPath) { $icon.Icon = [Drawing.Icon]::FromHandle(([Drawing.Bitmap]::new($request.iconPath)).GetHicon()) }
$icon.Text = $request.appName
$icon.add_BalloonTipClicked({ [Console]::WriteLine('click'); [Windows.Forms.Application]::Exit() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
$limit = New-Object Windows.Forms.Timer -Property @{ Interval = 60000; Enabled = $true }
$limit.add_Tick({ [Windows.Forms.Application]::Exit() })
$icon.Visible = $true
$icon.ShowBalloonTip(10000, $request.title, $request.body + ' ', 'None')
[Windows.Forms.Application]::Run()
$icon.Dispose()`;

/**
 * Keyed by the id that "Notify" answered. An entry stays until "NotificationClosed" names its id.
 */
const clickHandlers = new Map<unknown, () => void>();
let listeningBus: Promise<Bus | undefined> | undefined;

/** False when the system has no notification service. */
export async function showNotification(options: NotificationOptions): Promise<boolean> {
  if (process.platform === 'darwin') await run(macScript(MAC_NOTIFICATION, options));
  else if (process.platform !== 'win32') return showOnLinux(options);
  else startHelper(powerShell(WINDOWS_NOTIFICATION, options)).stdout.once('data', () => options.onClick?.());
  return true;
}

async function showOnLinux({ appName, title, body, iconPath = '', onClick }: NotificationOptions): Promise<boolean> {
  // The promise is stored before anything is awaited, so overlapping first calls share one
  // connection and one pair of signal listeners.
  listeningBus ??= listenForClicks();
  const bus = await listeningBus;
  const capabilities = await bus?.call(NOTIFICATIONS, 'GetCapabilities', '', []);
  if (!bus || !Array.isArray(capabilities?.value)) return false;

  // A server with "body-markup" parses the body, so "a < b" has to go out as "a &lt; b"; others
  // would show the entity as it stands.
  const text = capabilities.value.includes('body-markup') ? escapeMarkup(body) : body;
  // Actions are pairs of key and label; "default" is the key of a click on the notification
  // itself.
  const actions = onClick ? ['default', appName] : [];
  const values = [appName, 0, iconPath, title, text, actions, {}, DEFAULT_EXPIRY];
  const id = await bus.call(NOTIFICATIONS, 'Notify', 'susssasa{sv}i', values);
  if (id && onClick) clickHandlers.set(id.value, onClick);
  return id !== undefined;
}

async function listenForClicks(): Promise<Bus | undefined> {
  const bus = await connectBus('session');
  await bus?.onSignal(NOTIFICATIONS, 'ActionInvoked', ([id]) => clickHandlers.get(id)?.());
  await bus?.onSignal(NOTIFICATIONS, 'NotificationClosed', ([id]) => clickHandlers.delete(id));
  return bus;
}

function escapeMarkup(text: string): string {
  // The ampersand goes first: done last, it would turn the "&lt;" made from "<" into "&amp;lt;".
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
