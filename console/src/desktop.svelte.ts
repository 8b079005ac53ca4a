// What a browser has around the page, for the window of the desktop program, which has none of it.
import { offer } from './commands.svelte';
import { router } from './router.svelte';
import { keep } from './stores/preferences.svelte';

export const isDesktop = '__CORVID__' in window;
const here = () => location.pathname + location.search + location.hash;

/** Called while the frame is made. */
export function replaceBrowser(): void {
  if (!isDesktop) return;
  // The window always begins at the same page, also after a crash: people go on where they were.
  const last = localStorage.getItem('corvid-last');
  if (!sessionStorage.getItem('corvid-begun') && here() === '/' && last) router.go(last);
  sessionStorage.setItem('corvid-begun', 'yes');
  $effect(() => {
    void [router.moves, router.shown];
    keep('corvid-last', here());
  });
  offer([
    { name: 'back', key: 'Alt+ArrowLeft', run: () => history.back() },
    { name: 'forward', key: 'Alt+ArrowRight', run: () => history.forward() },
    { name: 'secondWindow', run: () => window.open(here(), '_blank') },
  ]);
}
