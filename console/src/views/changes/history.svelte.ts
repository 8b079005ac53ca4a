// The commits of a folder, page by page, and what each has changed.
import { api } from '../../api/client';
import type { GitCommit, GitCommitDetails } from '../../api/types';
import type { Folder } from '../../stores/folder.svelte';

const page = 50;

export class History {
  commits = $state.raw<readonly GitCommit[]>([]);
  isRead = $state(false);
  details = $state.raw<Readonly<Record<string, GitCommitDetails>>>({});
  private isComplete = false;
  private reading: Promise<void> | null = null;

  constructor(private readonly folder: Folder) {}

  /** Reads the newest again: someone has committed. */
  async refresh(): Promise<void> {
    const newest = await api.gitHistory(this.folder.path, page, 0);
    this.isRead = true;
    if (newest[0]?.sha === this.commits[0]?.sha) return;
    this.commits = newest;
    this.isComplete = newest.length < page;
  }

  more(): Promise<void> {
    if (this.isComplete) return Promise.resolve();
    this.reading ??= this.readMore().finally(() => (this.reading = null));
    return this.reading;
  }

  private async readMore(): Promise<void> {
    const older = await api.gitHistory(this.folder.path, page, this.commits.length);
    const known = new Set(this.commits.map(({ sha }) => sha));
    this.commits = [...this.commits, ...older.filter(({ sha }) => !known.has(sha))];
    this.isComplete = older.length < page;
  }

  async open(sha: string): Promise<void> {
    if (this.details[sha]) return;
    const found = await api.gitCommit(this.folder.path, sha);
    this.details = { ...this.details, [sha]: found };
  }
}
