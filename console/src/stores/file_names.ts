// The names of all files in a folder, read when someone looks for one.
import { api } from '../api/client';
import { fit } from '../match';
import type { Folder } from './folder.svelte';

export class FileNames {
  private names: string[] = [];
  private isComplete = true;
  private readAt = -1;
  private reading: Promise<void> | null = null;

  constructor(private readonly folder: Folder) {}

  /** Somebody begins to look: other programs may have made files since the last time. */
  begin(): void {
    this.readAt = -1;
  }

  /** The best few; `early` is told those of the names that are known already. Fails where the folder is gone. */
  async find(typed: string, most: number, signal: AbortSignal, early: (names: string[]) => void): Promise<string[]> {
    const text = typed.trim();
    const best = (names: string[]) =>
      names
        .map((name) => ({ name, points: text ? fit(name, text) : 1 }))
        .filter(({ points }) => points > 0)
        .sort((one, other) => other.points - one.points)
        .slice(0, most)
        .map(({ name }) => name);
    // Of very many only the server knows all.
    const knows = () => this.isComplete || !text;
    if (knows() && this.readAt !== this.folder.news) {
      if (this.names.length > 0) early(best(this.names));
      // Once, however fast somebody types.
      await (this.reading ??= this.read().finally(() => (this.reading = null)));
    }
    return best(knows() ? this.names : await api.findFiles(this.folder.path, text, signal));
  }

  private async read(): Promise<void> {
    const { news, path } = this.folder;
    const { files, truncated } = await api.fileNames(path);
    this.names = files;
    this.isComplete = !truncated;
    this.readAt = news;
  }
}
