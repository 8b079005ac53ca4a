// What has changed in a folder since the last commit.
import { api } from '../api/client';
import type { GitStatus } from '../api/types';
import type { Folder } from './folder.svelte';

export class Changes {
  /** Null until it is known. */
  status = $state.raw<GitStatus | null>(null);
  /** Why the newest state isn't known. */
  failure = $state.raw<unknown>(null);
  private reading: Promise<void> | null = null;
  private isStale = false;

  constructor(private readonly folder: Folder) {}

  /** However often it is called meanwhile, git runs once more at most. */
  read(): Promise<void> {
    this.isStale = true;
    this.reading ??= this.readOn().finally(() => (this.reading = null));
    return this.reading;
  }

  private async readOn(): Promise<void> {
    while (this.isStale) {
      this.isStale = false;
      try {
        this.status = await api.gitStatus(this.folder.path);
        this.folder.branch = this.status.branch ?? '';
        this.failure = null;
      } catch (error) {
        this.failure = error;
      }
    }
  }
}
