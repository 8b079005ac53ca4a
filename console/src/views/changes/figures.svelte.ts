// How many lines have changed in each file: read for the rows in sight, one after the other.
import type { GitFile } from '../../api/types';
import type { Folder } from '../../stores/folder.svelte';
import { Changes } from '../../stores/git_status.svelte';

export class FileFigures {
  private readonly known = $state<Record<string, { added: number; removed: number }>>({});
  private readonly waiting = new Map<string, GitFile>();
  private isReading = false;

  constructor(private readonly folder: Folder) {}

  of = (path: string) => this.known[path];

  /** Returns how to give up. */
  want(file: GitFile): () => void {
    this.waiting.set(file.filePath, file);
    if (!this.isReading) void this.readOn();
    return () => this.waiting.delete(file.filePath);
  }

  private async readOn(): Promise<void> {
    this.isReading = true;
    // More may come meanwhile.
    for (const [path, file] of this.waiting) {
      this.waiting.delete(path);
      try {
        const { additions, deletions } = await this.folder.part(Changes).diff(file, false);
        this.known[path] = { added: additions, removed: deletions };
      } catch {
        // Whoever opens the file hears why.
      }
    }
    this.isReading = false;
  }
}
