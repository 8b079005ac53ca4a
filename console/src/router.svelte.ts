// Which view the address names.
let path = $state(location.pathname);
addEventListener('popstate', () => (path = location.pathname));

export const router = {
  get path(): string {
    return path;
  },
  /** The session that the address names. */
  get session(): string | null {
    const match = /^\/sessions\/([^/]+)$/.exec(path);
    return match?.[1] ? decodeURIComponent(match[1]) : null;
  },
  go(to: string): void {
    if (to === path) return;
    history.pushState(null, '', to);
    path = location.pathname;
  },
};

export const sessionPath = (id: string) => '/sessions/' + encodeURIComponent(id);

/** For links: stays in the page, unless the person wants a new tab. */
export function follow(event: MouseEvent): void {
  if (event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return;
  event.preventDefault();
  router.go((event.currentTarget as HTMLAnchorElement).pathname);
}
