/** "UTC" when the runtime can't tell. Chromium then says "Etc/Unknown", with which no task can be planned. */
export function getLocalTimeZone(): string {
  const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone?.trim();
  return !timeZone || timeZone === 'Etc/Unknown' ? 'UTC' : timeZone;
}
