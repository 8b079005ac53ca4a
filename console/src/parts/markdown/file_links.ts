// Files that models name in what they say, as `src/station.ts` or `src/station.ts:42`.
import { decoded } from '../../router.svelte';
import { openFile } from '../../stores/folder.svelte';

const named = /^(?!\w+:\/\/)((?:[\w@.~+-]*\/)*[\w@.+-]*\.[a-z]\w{0,9})(?::(\d+)(?::\d+|-\d+)?)?$/i;

const known =
  /\.(c|cc|cpp|css|csv|docx|gif|go|h|html|java|jpe?g|js|json|jsx|log|md|mjs|mp[34]|pdf|png|py|rb|rs|sh|sql|svelte|svg|toml|ts|tsx|txt|vue|webp|xml|ya?ml)$/i;

/** Nothing when the words name no file. Versions and methods have dots too: a bare name needs an ending that is known. */
export function fileIn(text: string): { path: string; line: number } | null {
  const [, path, line] = named.exec(text) ?? [];
  return path && (path.includes('/') || line || known.test(path)) ? { path, line: Number(line ?? 0) } : null;
}

/** Where a link leads when its address is a file's, not a page's. */
function fileOf(link: HTMLAnchorElement): { path: string; line: number } | null {
  const address = decoded(link.getAttribute('href') ?? '', decodeURI);
  if (/^(\w+:|\/\/|#|$)/.test(address)) return null;
  const [path = '', line] = address.split(/#L?/);
  return { path, line: Number(line) || 0 };
}

/** What opens a file that a text names: usually beside the talk. The path of a link begins where the text lies. */
export type OpenFile = (path: string, line: number, isLink: boolean) => void;

/** Makes what names a file open it. */
export function linkFiles(element: HTMLElement, openIt: OpenFile = openFile): void {
  for (const code of element.querySelectorAll<HTMLElement>(':not(pre, a) > code')) {
    const file = fileIn(code.textContent ?? '');
    if (file) open(code, file, openIt);
  }
  for (const link of element.querySelectorAll('a')) {
    const file = fileOf(link);
    if (!file) continue;
    link.removeAttribute('target');
    open(link, file, openIt);
  }
}

function open(element: HTMLElement, { path, line }: { path: string; line: number }, openIt: OpenFile): void {
  element.classList.add('file');
  element.setAttribute('role', 'link');
  element.tabIndex = 0;
  element.onclick = (event) => {
    event.preventDefault();
    openIt(path, line, element.matches('a'));
  };
  element.onkeydown = (event) => {
    if (event.key === 'Enter') element.click();
  };
}
