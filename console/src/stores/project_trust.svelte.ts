// What a project brings along (settings, skills, servers) is used only when somebody has said so.
import { api } from '../api/client';
import type { ProjectTrust as Standing } from '../api/types';
import { equipment } from './equipment.svelte';
import type { Folder } from './folder.svelte';

/** A name in which nothing shows would hide that something starts. */
const visible = (name: string) =>
  /(?!\p{Default_Ignorable_Code_Point})[\p{L}\p{N}]/u.test(name) ? name : JSON.stringify(name);

/** The servers that run once a project is trusted. */
export const startsOf = ({ mcpServers }: Standing) =>
  mcpServers
    .filter(({ enabled }) => enabled)
    .map(({ name }) => visible(name))
    .join(', ');

export class ProjectTrust {
  /** Null until it is known. */
  standing = $state.raw<Standing | null>(null);
  private askedAt = '';

  constructor(private readonly folder: Folder) {}

  /** There is something, and it isn't used. Whoever looks hears of changes. */
  get isUnused(): boolean {
    const now = `${equipment.changedAt} ${this.folder.news}`;
    if (this.askedAt !== now) {
      this.askedAt = now;
      // Without an answer nobody is asked.
      api.trust(this.folder.path).then(
        (standing) => (this.standing = standing),
        () => {},
      );
    }
    return this.standing !== null && this.standing.requiresTrust && !this.standing.trusted;
  }
}
