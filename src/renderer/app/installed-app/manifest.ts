/** Not in the page's HTML: a manifest is fetched without cookies, which the desktop's gateway refuses. */
export function linkManifest(): void {
  const link = Object.assign(document.createElement('link'), { rel: 'manifest', href: '/manifest.webmanifest' });
  document.head.append(link);
}
