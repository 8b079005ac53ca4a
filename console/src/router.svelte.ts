// What the address names: a view, and what is open beside it.
let path = $state('');
let entry = $state('');
let words = $state('');
let query = $state.raw(new URLSearchParams());
let moves = $state(0);
let isFresh = $state(false);

/** People and models write addresses too. One that nobody can read stays as it is. */
export function decoded(address: string, decode = decodeURIComponent): string {
  try {
    return decode(address);
  } catch {
    return address;
  }
}

function look(): void {
  moves++;
  path = location.pathname;
  const [named = '', said = ''] = location.hash.slice(1).split('/');
  entry = decoded(named);
  words = decoded(said);
  query = new URLSearchParams(location.search);
}
look();
addEventListener('popstate', () => {
  isFresh = false;
  look();
});

const isCovered = () => history.state === 'covered';

export const router = {
  get path(): string {
    return path;
  },
  /** The session that the address names. */
  get session(): string | null {
    const match = /^\/sessions\/([^/]+)$/.exec(path);
    return match?.[1] ? decoded(match[1]) : null;
  },
  /** The entry of it to show; empty for the newest. */
  get entry(): string {
    return entry;
  },
  /** What it was found by; empty when it was named. */
  get words(): string {
    return words;
  },
  /** Rises whenever someone goes somewhere, also to where they are. */
  get moves(): number {
    return moves;
  },
  /** Came by a link, which says nothing of what is open beside the view. */
  get isFresh(): boolean {
    return isFresh;
  },
  /** What is open beside the view: "pane", "drawer", and whatever the views in them keep there, as "file". */
  open(name: string): string {
    return query.get(name) ?? '';
  },
  get shown(): Record<string, string> {
    return Object.fromEntries(query);
  },
  go(to: string): void {
    const next = new URL(to, location.origin);
    isFresh = next.pathname !== path && !next.search;
    if (isCovered()) history.replaceState(null, '', next);
    else if (next.href !== location.href) history.pushState(null, '', next);
    look();
  },
  /** Whoever reloads the page comes to that address. Without one they stay in this view. */
  afterReload(to?: string): void {
    if (to) history.replaceState(null, '', to);
    else if (location.pathname !== path) history.replaceState(null, '', path + (query.size > 0 ? `?${query}` : ''));
  },
  /** Something lies over the view until someone goes back, or on. */
  cover(): void {
    history.pushState('covered', '');
  },
  uncover(): void {
    if (isCovered()) history.back();
  },
  /** Opens things beside the view, or closes them when their value is empty. Back returns, unless it replaces. */
  show(changes: Record<string, string>, { replaces = false } = {}): void {
    isFresh = false;
    const changed = new URLSearchParams(query);
    for (const [name, value] of Object.entries(changes)) {
      if (value) changed.set(name, value);
      else changed.delete(name);
    }
    if (changed.toString() === query.toString()) return;
    query = changed;
    const address = location.pathname + (changed.size > 0 ? `?${changed}` : '') + location.hash;
    if (replaces) history.replaceState(null, '', address);
    else history.pushState(null, '', address);
  },
};

const part = encodeURIComponent;
/** Leads to an entry of it, or to words of that. */
export const sessionPath = (id: string, entry = '', words = '') =>
  `/sessions/${part(id)}` + (entry && `#${part(entry)}`) + (words && `/${part(words)}`);

/** For links: stays in the page, unless the person wants a new tab. */
export function follow(event: MouseEvent): void {
  if (event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return;
  event.preventDefault();
  router.go((event.currentTarget as HTMLAnchorElement).href);
}
