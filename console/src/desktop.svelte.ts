// What a browser has around the page, for the window of the desktop program, which has none of it.
import { addCommands } from './commands.svelte';
import { router } from './router.svelte';
import { keep, t } from './stores/preferences.svelte';

const ownTexts = {
  notDownloaded: ['The file could not be saved.', '文件未能保存。', '檔案無法儲存。'],
} as const;

export const isDesktop = '__CORVID__' in window;
const here = () => location.pathname + location.search + location.hash;

let told = $state('');
/** What became of a download, for as long as it takes to read. */
export const downloadNews = () => told;

/** What is pasted there comes without its files. */
export async function copiedPictures(): Promise<File[]> {
  const items = await navigator.clipboard.read();
  const pictures = items.flatMap((item) => {
    const type = item.types.find((type) => type.startsWith('image/'));
    return type ? [item.getType(type).then((picture) => new File([picture], '', { type }))] : [];
  });
  return Promise.all(pictures);
}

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
  let silence: ReturnType<typeof setTimeout> | undefined;
  addEventListener('corvid-download', (event) => {
    const { detail: path } = event as CustomEvent<string>;
    told = path ? t(['Saved as {0}', '已保存为 {0}', '已儲存為 {0}'], path) : t(ownTexts.notDownloaded);
    clearTimeout(silence);
    silence = setTimeout(() => (told = ''), 8000);
  });
  addCommands([
    { name: 'back', key: 'Alt+ArrowLeft', run: () => history.back() },
    { name: 'forward', key: 'Alt+ArrowRight', run: () => history.forward() },
    { name: 'secondWindow', run: () => window.open(here(), '_blank') },
  ]);
}
