// The folders of a project that are open, and what is in them.
import { Attempts } from '../../api/attempts.svelte';
import { api, ApiError } from '../../api/client';
import { stream } from '../../api/stream';
import type { FileEntry } from '../../api/types';
import { lastPart, parentOf } from '../../paths';
import type { Folder } from '../../stores/folder.svelte';
import { keep } from '../../stores/preferences.svelte';
import type { Upload } from './upload';

export interface Row {
  path: string;
  name: string;
  depth: number;
  isFolder: boolean;
  isOpen: boolean;
}

/** Of the 64 channels that a tab has, so that others find some. Folders beyond are read again with the news. */
const mostWatched = 40;

export class Tree {
  private folders = $state.raw<ReadonlyMap<string, readonly FileEntry[]>>(new Map());
  private readonly watched = new Map<string, () => void>();
  /** Also what is built or fetched, such as `dist` and `node_modules`. */
  showsAll = $state(localStorage.getItem('corvid-all-files') === '1');
  /** What somebody has brought would replace these. They are asked when they look here. */
  conflicts = $state.raw<readonly { path: string; uploads: Upload[]; names: string[] }[]>([]);
  /** What is done to the files ends here, also when nobody looks at them any more. */
  readonly attempts = new Attempts();

  constructor(private readonly folder: Folder) {}

  get isRead(): boolean {
    return this.folders.has(this.folder.path);
  }

  get rows(): Row[] {
    const rows: Row[] = [];
    const seen = new Set<string>();
    const add = (folder: string, depth: number) => {
      for (const { name, isDir } of this.folders.get(folder) ?? []) {
        const path = `${folder}/${name}`;
        // Names that are no text may look alike.
        if (seen.has(path)) continue;
        seen.add(path);
        const isOpen = this.folders.has(path);
        rows.push({ path, name, depth, isFolder: isDir, isOpen });
        if (isOpen) add(path, depth + 1);
      }
    };
    add(this.folder.path, 0);
    return rows;
  }

  async open(path: string): Promise<void> {
    const entries = await api.listFolder(path, this.showsAll);
    this.folders = new Map(this.folders).set(path, entries);
    this.watch(path);
  }

  close(path: string): void {
    const kept = [...this.folders].filter(([other]) => other !== path && !other.startsWith(`${path}/`));
    this.folders = new Map(kept);
    for (const [other, leave] of this.watched)
      if (!this.folders.has(other)) {
        leave();
        this.watched.delete(other);
      }
  }

  /** Opens all that a file lies in. */
  async reveal(path: string): Promise<void> {
    if (!path.startsWith(`${this.folder.path}/`)) return;
    const parts = path.slice(this.folder.path.length + 1).split('/');
    let folder = this.folder.path;
    for (const part of ['', ...parts.slice(0, -1)]) {
      if (part) folder += `/${part}`;
      if (!this.folders.has(folder)) await this.open(folder);
      if (part) await this.show(folder);
    }
  }

  /** What somebody has opened or made stands in the tree, whatever it is called. */
  async show(path: string): Promise<void> {
    const isListed = () => this.folders.get(parentOf(path))?.some(({ name }) => name === lastPart(path));
    if (this.showsAll || isListed()) return;
    await this.readAgain(parentOf(path));
    if (isListed()) return;
    this.showsAll = true;
    await this.refresh();
  }

  async showAll(all: boolean): Promise<void> {
    this.showsAll = all;
    keep('corvid-all-files', all ? '1' : '0');
    await this.refresh();
  }

  /** Reads what is open again, and changes only what has changed. */
  async refresh(): Promise<void> {
    for (const path of this.folders.keys()) this.watch(path);
    await Promise.all([...this.folders.keys()].map((path) => this.readAgain(path)));
  }

  private async readAgain(path: string): Promise<void> {
    try {
      const entries = await api.listFolder(path, this.showsAll);
      const before = this.folders.get(path);
      const isSame =
        before?.length === entries.length &&
        before.every(({ name, isDir }, at) => name === entries[at]?.name && isDir === entries[at].isDir);
      if (before && !isSame) this.folders = new Map(this.folders).set(path, entries);
    } catch (failure) {
      // It is gone, and so is its row. A server or a disk that can't be reached says nothing of it.
      const isSilent = !(failure instanceof ApiError) || failure.status === 504;
      if (!isSilent && path !== this.folder.path) this.close(path);
    }
  }

  private watch(path: string): void {
    if (this.watched.has(path) || this.watched.size >= mostWatched) return;
    const read = () => void this.readAgain(path);
    // A folder's time changes with its entries.
    this.watched.set(path, stream.subscribe(`file:${path}`, { event: read, resync: read, refused() {} }, 'version'));
  }

  /** Nobody looks at it any more. */
  rest(): void {
    for (const leave of this.watched.values()) leave();
    this.watched.clear();
  }
}
