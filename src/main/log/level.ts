/** Every call to the backend is logged at debug level, and the tray calls all day. */
export function applyLogLevel(): void {
  if (process.env.KESTUI_LOG_LEVEL !== 'debug') console.debug = () => {};
}
