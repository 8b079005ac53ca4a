// Which view the address names.
let path = $state('');
let entry = $state('');
let moves = $state(0);
function look(): void {
  moves++;
  path = location.pathname;
  entry = decodeURIComponent(location.hash.slice(1));
}
look();
addEventListener('popstate', look);

export const router = {
  get path(): string {
    return path;
  },
  /** The session that the address names. */
  get session(): string | null {
    const match = /^\/sessions\/([^/]+)$/.exec(path);
    return match?.[1] ? decodeURIComponent(match[1]) : null;
  },
  /** The entry of it to show; empty for the newest. */
  get entry(): string {
    return entry;
  },
  /** Rises whenever someone goes somewhere, also to where they are. */
  get moves(): number {
    return moves;
  },
  go(to: string): void {
    if (to !== location.pathname + location.hash) history.pushState(null, '', to);
    look();
  },
};

const part = encodeURIComponent;
export const sessionPath = (id: string, entry = '') => `/sessions/${part(id)}` + (entry && `#${part(entry)}`);

/** For links: stays in the page, unless the person wants a new tab. */
export function follow(event: MouseEvent): void {
  if (event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return;
  event.preventDefault();
  const { pathname, hash } = event.currentTarget as HTMLAnchorElement;
  router.go(pathname + hash);
}
