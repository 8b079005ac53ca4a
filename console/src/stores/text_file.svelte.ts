// A file that someone reads or changes: what the disk has, and what they have made of it, which survives a reload.
import { api, ApiError, words } from '../api/client';
import { Newest } from '../api/newest';
import { stream } from '../api/stream';
import type { EditableText } from '../api/types';
import type { CodeMemory } from '../parts/code/editor';
import { equipment } from './equipment.svelte';
import type { Folder } from './folder.svelte';
import { keep } from './preferences.svelte';

/** Made from the disk's text with that digest. */
interface Unsaved {
  text: string;
  base: string;
}

export class TextFile {
  /** Null until it was read. */
  disk = $state.raw<EditableText | null>(null);
  /** Null when nothing is unsaved. */
  unsaved = $state.raw<Unsaved | null>(null);
  /** Rises when the disk has another one. */
  version = $state(0);
  private watchers = 0;
  private leave = () => {};
  error = $state('');
  isSaving = $state(false);
  private saving: Promise<unknown> = Promise.resolve();
  /** How many have ended. */
  private saves = 0;
  private readonly newest = new Newest();
  /** It belongs to no open project, so the person has to agree to the first save. */
  isAsking = $state(false);
  /** Its editor's, while the page is open. */
  memory: CodeMemory = {};
  private isAgreed = false;

  constructor(
    readonly path: string,
    private readonly folder: Folder,
  ) {
    const kept = localStorage.getItem(this.place);
    if (kept) this.unsaved = JSON.parse(kept) as Unsaved;
  }

  private get place(): string {
    return `corvid-file:${this.path}`;
  }
  get text(): string {
    return this.unsaved?.text ?? this.disk?.text ?? '';
  }
  /** Somebody else has changed it since: both texts stand side by side until the person chooses. */
  get isInConflict(): boolean {
    return this.unsaved !== null && !!this.disk?.editable && this.unsaved.base !== this.disk.sha256;
  }

  async read(): Promise<void> {
    const isNews = this.newest.ask();
    const { saves } = this;
    try {
      const disk = await api.editableText(this.path);
      await this.saving;
      // What was read before a save was finished tells nothing new.
      if (saves !== this.saves) return await this.read();
      if (!isNews()) return;
      if (disk.sha256 !== this.disk?.sha256 || !disk.editable) this.disk = disk;
      if (disk.editable && this.unsaved?.text === disk.text) this.forget();
      this.error = '';
    } catch (error) {
      this.error = words(error);
    }
  }

  /** Called while somebody looks at it. Returns the end of that. */
  watch(): () => void {
    if (this.watchers++ === 0) {
      const read = () => {
        this.version++;
        if (this.disk) void this.read();
      };
      this.leave = stream.subscribe(`file:${this.path}`, { event: read, resync: read, refused: () => this.ask() }, 'version');
    }
    return () => {
      if (--this.watchers === 0) this.leave();
    };
  }

  /** Nobody tells of files outside of all projects. */
  private ask(): void {
    const timer = setInterval(() => void this.read(), 5000);
    this.leave = () => clearInterval(timer);
  }

  change(text: string): void {
    if (text === this.disk?.text) return this.forget();
    this.unsaved = { text, base: this.unsaved?.base ?? this.disk?.sha256 ?? '' };
    keep(this.place, JSON.stringify(this.unsaved));
  }

  /** Goes on from what the disk has. */
  forget(): void {
    this.unsaved = null;
    localStorage.removeItem(this.place);
  }

  takeOver(other: TextFile): void {
    this.memory = other.memory;
    if (!other.unsaved) return;
    this.unsaved = other.unsaved;
    keep(this.place, JSON.stringify(this.unsaved));
    other.forget();
  }

  /** Goes on from one's own text: the next save replaces what the disk has now. */
  keepOwn(): void {
    if (this.unsaved && this.disk?.sha256) this.unsaved = { ...this.unsaved, base: this.disk.sha256 };
  }

  async saveOutside(): Promise<void> {
    this.isAgreed = true;
    await this.save();
  }

  /** The editor goes on with what it shows, whatever was typed meanwhile. */
  async save(): Promise<void> {
    while (this.isSaving) await this.saving;
    const sent = this.unsaved;
    if (!sent) return;
    this.isSaving = true;
    const answer = api.saveText(this.path, sent.text, sent.base, this.isAgreed).finally(() => {
      this.isSaving = false;
      this.saves++;
    });
    this.saving = answer.catch(() => {});
    try {
      const { sha256 } = await answer;
      const { text } = this;
      this.disk = { external: false, ...this.disk, editable: true, mixedLineEndings: false, text: sent.text, sha256 };
      this.forget();
      this.change(text);
      this.error = '';
      this.folder.news++;
      equipment.fileChanged(this.path);
    } catch (error) {
      // Somebody was quicker: their text has to be seen first.
      if (error instanceof ApiError && error.status === 409) await this.read();
      else if (error instanceof ApiError && error.status === 403 && !this.isAgreed) this.isAsking = true;
      else this.error = words(error);
    }
  }
}

/** The files of a folder that were opened: the views share them. */
export class TextFiles {
  private readonly files = new Map<string, TextFile>();

  constructor(private readonly folder: Folder) {}

  open(path: string): TextFile {
    let file = this.files.get(path);
    if (!file) this.files.set(path, (file = new TextFile(path, this.folder)));
    return file;
  }

  /** A file or folder is elsewhere now: what is unsaved goes along. */
  move(from: string, to: string): void {
    for (const [path, file] of [...this.files])
      if (path === from || path.startsWith(`${from}/`)) this.open(to + path.slice(from.length)).takeOver(file);
  }
}
