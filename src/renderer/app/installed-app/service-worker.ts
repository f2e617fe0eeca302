/** Browsers offer workers only to secure pages: over TLS, or from this machine. */
export async function registerServiceWorker(): Promise<ServiceWorkerRegistration | undefined> {
  if (!('serviceWorker' in navigator) || !/^https?:$/.test(location.protocol)) return undefined;
  try {
    const registration = await navigator.serviceWorker.register('./sw.js', { scope: './' });
    registration.update().catch(() => {
      // The worker that is there goes on serving.
    });
    return registration;
  } catch (error) {
    console.warn('[PWA] Failed to register service worker:', error);
    return undefined;
  }
}
