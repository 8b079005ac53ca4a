// What has changed in a folder since the last commit.
import { api, ApiError } from '../api/client';
import type { GitDiff, GitFile, GitStatus } from '../api/types';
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

  /** Of a folder inside a repository, the rest opens to whoever asks for the checkouts. */
  async diff(file: GitFile, ignoresBlanks: boolean): Promise<GitDiff> {
    const { path } = this.folder;
    try {
      return await api.gitDiff(path, file, ignoresBlanks);
    } catch (failure) {
      if (!(failure instanceof ApiError) || failure.status !== 403) throw failure;
      await api.worktrees(path);
      return api.gitDiff(path, file, ignoresBlanks);
    }
  }

  private async readOn(): Promise<void> {
    while (this.isStale) {
      this.isStale = false;
      try {
        const status = await api.gitStatus(this.folder.path);
        // Where all is as it was, no file has to be compared again.
        if (JSON.stringify(status) !== JSON.stringify(this.status)) this.status = status;
        this.folder.branch = status.branch ?? '';
        this.failure = null;
      } catch (error) {
        this.failure = error;
      }
    }
  }
}
