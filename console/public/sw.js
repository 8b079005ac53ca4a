// Keeps the scripts and styles, whose names change with their content, and the page that shows while corvid can't
// be reached. Stores nothing else, and never what the API answers.
const CACHE = 'console-4';
const OFFLINE = '/offline.html';

self.addEventListener('install', (event) => {
  event.waitUntil(caches.open(CACHE).then((cache) => cache.add(OFFLINE)));
});

self.addEventListener('activate', (event) => {
  const drop = (names) => Promise.all(names.filter((name) => name !== CACHE).map((name) => caches.delete(name)));
  event.waitUntil(caches.keys().then(drop));
});

self.addEventListener('fetch', (event) => {
  const { pathname, origin } = new URL(event.request.url);
  if (event.request.mode === 'navigate') {
    event.respondWith(fetch(event.request).catch(() => caches.match(OFFLINE)));
  } else if (origin === location.origin && pathname.startsWith('/assets/')) {
    event.respondWith(asset(event.request));
  }
});

async function asset(request) {
  const cache = await caches.open(CACHE);
  const kept = await cache.match(request);
  if (kept) return kept;
  const answer = await fetch(request);
  // A name that is no more is answered with the page.
  if (answer.ok && !answer.headers.get('Content-Type')?.startsWith('text/html')) {
    const copy = answer.clone();
    for (const old of await cache.keys()) if (nameOf(old) === nameOf(request)) await cache.delete(old);
    await cache.put(request, copy);
  }
  return answer;
}

/** "/assets/index-BvBvZa5F.js" without what tells its versions apart. */
const nameOf = (request) => request.url.replace(/-[\w-]{8}(?=\.\w+$)/, '');
