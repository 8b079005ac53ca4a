// A file that someone reads or changes: what the disk has, and what they have made of it, which survives a reload.
import { api, ApiError, isUnanswered, words } from '../api/client';
import { Newest } from '../api/newest';
import { reach } from '../api/reach.svelte';
import { stream } from '../api/stream';
import type { EditableText } from '../api/types';
import type { CodeMemory } from '../parts/code/editor';
import { lastPart, parentOf } from '../paths';
import type { Folder } from './folder.svelte';
import { keep } from './preferences.svelte';

/** Made from the disk's text with that digest. */
interface Unsaved {
  text: string;
  base: string;
  /** What was to be saved last. When the disk has it, nobody else has changed the file, also where no answer came. */
  sent?: string;
}

/** What is unsaved stands under its file's path behind this. */
const unsavedOf = 'corvid-file:';

export class TextFile {
  /** Null until it was read. */
  disk = $state.raw<EditableText | null>(null);
  /** Null when nothing is unsaved. */
  unsaved = $state.raw<Unsaved | null>(null);
  /** Rises when the disk has another one. */
  version = $state(0);
  private watchers = 0;
  private leave = () => {};
  private timer: ReturnType<typeof setInterval> | undefined;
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
    return unsavedOf + this.path;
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
      if (disk.editable && this.unsaved?.sent === disk.text) this.keepOwn();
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
        if (this.disk || this.error) void this.read();
      };
      this.leave = stream.subscribe(`file:${this.path}`, { event: read, resync: read, refused: () => this.ask() }, 'version');
    }
    return () => {
      if (--this.watchers > 0) return;
      this.leave();
      clearInterval(this.timer);
    };
  }

  /** Nobody tells of files outside of all projects, and says so again with each new connection. */
  private ask(): void {
    clearInterval(this.timer);
    this.timer = setInterval(() => reach.isLost || void this.read(), 5000);
  }

  change(text: string): void {
    if (text === this.disk?.text && !this.isSaving) return this.forget();
    this.unsaved = { ...this.unsaved, text, base: this.unsaved?.base ?? this.disk?.sha256 ?? '' };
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
    this.isAsking = false;
  }

  /** One that is gone is made anew, with the folders around it. */
  private async write({ text, base }: Unsaved): Promise<{ sha256?: string }> {
    if (this.disk?.reason !== 'missing') return api.saveText(this.path, text, base, this.isAgreed);
    const { path, folder } = this;
    const name = folder.nameOf(path);
    const [place, way] = name === path ? [parentOf(path), lastPart(path)] : [folder.path, name];
    const [error] = await api.upload(place, [{ path: way, file: new File([text], '') }], 'error');
    if (error) throw new Error(error);
    return api.editableText(path);
  }

  /** The editor goes on with what it shows, whatever was typed meanwhile. */
  async save(): Promise<void> {
    while (this.isSaving) await this.saving;
    const sent = this.unsaved;
    if (!sent) return;
    this.isSaving = true;
    this.unsaved = { ...sent, sent: sent.text };
    const answer = this.write(sent)
      .catch(async (failure: unknown) => {
        if (!isUnanswered(failure)) throw failure;
        const disk = await api.editableText(this.path);
        return disk.text === sent.text ? disk : this.write(sent);
      })
      .finally(() => {
        this.isSaving = false;
        this.saves++;
      });
    this.saving = answer.catch(() => {});
    try {
      const { sha256 } = await answer;
      const { text } = this;
      const { external = false } = this.disk ?? {};
      this.disk = { external, editable: true, text: sent.text, sha256 };
      this.forget();
      this.change(text);
      this.error = '';
      this.folder.news++;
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
    for (const path of this.within(from)) {
      this.open(to + path.slice(from.length)).takeOver(this.open(path));
      // Another one may get its name.
      this.files.delete(path);
    }
  }

  /** Somebody wants it no more. */
  drop(top: string): void {
    for (const path of this.within(top)) {
      this.open(path).forget();
      this.files.delete(path);
    }
  }

  /** Also those that were changed before the page was loaded anew. */
  private within(top: string): string[] {
    const kept = Object.keys(localStorage).filter((key) => key.startsWith(unsavedOf));
    const paths = new Set([...this.files.keys(), ...kept.map((key) => key.slice(unsavedOf.length))]);
    return [...paths].filter((path) => path === top || path.startsWith(`${top}/`));
  }
}
