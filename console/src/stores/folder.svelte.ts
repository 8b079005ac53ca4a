// What the pane shows of one folder. Sessions that work in the same one share it.
import { whenBack } from '../back';
import { pathFrom } from '../paths';
import { router } from '../router.svelte';
import { keep } from './preferences.svelte';

/** What stands open, by the names that it has in the address. */
export type Shown = Record<string, string>;

export class Folder {
  /** Rises when its files may have changed: after each turn of an agent in it, and when somebody is back at the page. */
  news = $state(0);
  /** Empty where there is none, or none is known yet. */
  branch = $state('');
  private readonly parts = new Map<unknown, unknown>();

  constructor(readonly path: string) {}

  /** What a view keeps of the folder: made when it is first wanted, and there for good. */
  part<Part>(Kind: new (folder: Folder) => Part): Part {
    if (!this.parts.has(Kind)) this.parts.set(Kind, new Kind(this));
    return this.parts.get(Kind) as Part;
  }

  /** The whole path of a file that is named from here. */
  pathOf = (name: string) => pathFrom(`${this.path}/`, name);
  /** As short as it is clear. */
  nameOf = (path: string) => (path.startsWith(`${this.path}/`) ? path.slice(this.path.length + 1) : path);

  /** How its pane was left. */
  get left(): Shown {
    return JSON.parse(localStorage.getItem(this.place) ?? '{}') as Shown;
  }
  set left(shown: Shown) {
    if (Object.keys(shown).length > 0) keep(this.place, JSON.stringify(shown));
    else localStorage.removeItem(this.place);
  }
  private get place(): string {
    return `corvid-pane:${this.path}`;
  }
}

const folders = new Map<string, Folder>();

export function openFolder(path: string): Folder {
  let folder = folders.get(path);
  if (!folder) folders.set(path, (folder = new Folder(path)));
  return folder;
}

whenBack(() => {
  for (const folder of folders.values()) folder.news++;
});

/** Shows a file of the open conversation's folder in the pane, at one of its lines. */
export const openFile = (path: string, line = 0) =>
  router.show({ pane: 'files', file: path, line: line > 0 ? String(line) : '' });
