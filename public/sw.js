// The service worker of the page in a browser. It keeps the shell at hand, and never anything of the user.

const CACHE_NAME = 'kestui-webui-v2';
const NON_CACHEABLE_PATHS = new Set(['/qr-login']);
const OFFLINE_PAGE_URL = new URL('./index.html', self.location.href).href;
const PRECACHE_URLS = ['./', OFFLINE_PAGE_URL, './manifest.webmanifest', './pwa/icon-192.png', './pwa/icon-512.png'];
const ASSET_TYPES = { script: /javascript|ecmascript|wasm/i, style: /css/i };

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(activate()));
self.addEventListener('fetch', (event) => {
  const { request } = event;
  if (!shouldHandleRequest(request)) return;
  if (request.mode === 'navigate') event.respondWith(networkFirst(event));
  else if (request.destination in ASSET_TYPES) event.respondWith(networkOnlyWithTypeGuard(event));
  else if (['image', 'font'].includes(request.destination)) event.respondWith(staleWhileRevalidate(event));
});

async function install() {
  await (await caches.open(CACHE_NAME)).addAll(PRECACHE_URLS);
  await self.skipWaiting();
}

/** Open pages go on as they are: a reload would lead them to where they began, and take half-filled forms along. */
async function activate() {
  for (const name of await caches.keys()) if (name !== CACHE_NAME) await caches.delete(name);
  await self.clients.claim();
}

function shouldHandleRequest(request) {
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== self.location.origin) return false;
  return !pathname.startsWith('/api/') && !NON_CACHEABLE_PATHS.has(pathname);
}

async function networkFirst(event) {
  try {
    return keep(event, await fetch(event.request));
  } catch {
    return (await caches.match(event.request)) ?? (await caches.match(OFFLINE_PAGE_URL)) ?? Response.error();
  }
}

/** After an update the server answers the name of an old script with the page, which must not pass for one. */
async function networkOnlyWithTypeGuard(event) {
  const response = await fetch(event.request);
  if (!isAssetContentTypeMismatch(event.request, response)) return keep(event, response);
  await (await caches.open(CACHE_NAME)).delete(event.request);
  return Response.error();
}

function isAssetContentTypeMismatch(request, response) {
  return !ASSET_TYPES[request.destination].test(response.headers.get('content-type') ?? '');
}

async function staleWhileRevalidate(event) {
  const fresh = fetch(event.request).then(
    (response) => keep(event, response),
    () => Response.error(),
  );
  event.waitUntil(fresh);
  return (await caches.match(event.request)) ?? fresh;
}

/** Stores a good response without holding the page up. */
function keep(event, response) {
  if (!response.ok) return response;
  const copy = response.clone();
  event.waitUntil(caches.open(CACHE_NAME).then((cache) => cache.put(event.request, copy)));
  return response;
}
