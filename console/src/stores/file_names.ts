// The names of all files in a folder, read when someone looks for one.
import { api } from '../api/client';
import { fit } from '../match';
import type { Folder } from './folder.svelte';

export class FileNames {
  private names: string[] = [];
  private isComplete = false;
  private readAt = -1;

  constructor(private readonly folder: Folder) {}

  /** The best few. Fails where the folder is gone. */
  async find(typed: string, most: number, signal: AbortSignal): Promise<string[]> {
    if (this.readAt !== this.folder.news) {
      const { files, truncated } = await api.fileNames(this.folder.path, signal);
      this.names = files;
      this.isComplete = !truncated;
      this.readAt = this.folder.news;
    }
    // Of very many only the server knows all.
    const names =
      this.isComplete || !typed.trim() ? this.names : await api.findFiles(this.folder.path, typed.trim(), signal);
    return names
      .map((name) => ({ name, points: typed.trim() ? fit(name, typed) : 1 }))
      .filter(({ points }) => points > 0)
      .sort((one, other) => other.points - one.points)
      .slice(0, most)
      .map(({ name }) => name);
  }
}
