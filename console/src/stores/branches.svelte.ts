// Where a conversation branches, and which ways lead on from there.
import { api } from '../api/client';
import { Newest } from '../api/newest';
import type { TreeNode } from '../api/types';

/** Several ways on from the same place, the oldest first. */
export interface Fork {
  ways: TreeNode[];
}

/** Which of them an entry belongs to. */
export interface Place {
  fork: Fork;
  way: number;
}

export class Branches {
  /** By the entries of each way, up to where it ends or forks again. */
  private places = $state.raw<ReadonlyMap<string, Place>>(new Map());

  private readonly newest = new Newest();

  constructor(private readonly session: string) {}

  async read(): Promise<void> {
    const isNews = this.newest.ask();
    const { tree } = await api.tree(this.session);
    if (!isNews()) return;
    const places = new Map<string, Place>();
    // A tree may be as deep as the conversation is long, so nothing here recurses.
    const open = [tree];
    for (let nodes = open.pop(); nodes; nodes = open.pop()) {
      for (const node of nodes) open.push(node.children);
      // Names and the like hang in the tree too, but nobody goes on from them.
      const fork = { ways: nodes.filter((node) => node.branchPreview || node.children.length > 0) };
      if (fork.ways.length < 2) continue;
      fork.ways.forEach((node, way) => {
        const place = { fork, way };
        for (const id of node.compressedEntryIds ?? []) places.set(id, place);
        places.set(node.entry.id, place);
      });
    }
    this.places = places;
  }

  find(entry: string | null): Place | undefined {
    return entry === null ? undefined : this.places.get(entry);
  }
}

/** Where a way ends; where it forks again, its newest end. */
export function endOf(way: TreeNode): string {
  let node = way;
  for (let next = node.children.at(-1); next; next = node.children.at(-1)) node = next;
  return node.entry.id;
}
