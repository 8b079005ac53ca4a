// The terminals of a folder. Every page finds the same ones: nothing lists them, so their ids come from the folder.
import { api } from '../../api/client';
import type { Folder } from '../../stores/folder.svelte';
import { keep } from '../../stores/preferences.svelte';

const most = 8;

/** 32 hexadecimal digits. Pages that came without encryption have no digests of their own. */
export function idOf(text: string): string {
  const parts = [0x9e3779b9, 0x85ebca6b, 0xc2b2ae35, 0x27d4eb2f];
  for (let round = 0; round < 2; round++)
    for (const letter of text)
      parts.forEach((part, index) => {
        const mixed = Math.imul(part ^ (letter.codePointAt(0) ?? 0) ^ (parts[(index + 1) % 4] ?? 0), 0x01000193 + 2 * index);
        parts[index] = (mixed ^ (mixed >>> 15)) >>> 0;
      });
  return parts.map((part) => part.toString(16).padStart(8, '0')).join('');
}

/** Where the browser keeps the size that it last gave a terminal, and which page did. */
export const sizeOf = (id: string) => `corvid-terminal:${id.split(':')[0] ?? ''}`;
/** What stands there until somebody has looked at it. */
export const neverSeen = '';

export interface TerminalInfo {
  /** With the name of its shell: what is meant for one never reaches the next that has its place. */
  id: string;
  number: number;
}

export class Terminals {
  list = $state.raw<readonly TerminalInfo[]>([]);
  /** As their shells call them. */
  titles = $state<Record<string, string>>({});
  chosen = $state('');
  /** How many were opened and closed here: answers that were on their way may not know of the last. */
  private changes = 0;

  constructor(private readonly folder: Folder) {}

  private place(number: number): string {
    return idOf(`${this.folder.path} ${number}`);
  }

  /** Finds those that were opened anywhere, or opens the first. */
  async find(): Promise<void> {
    await this.refresh();
    if (this.list.length === 0) await this.open();
  }

  /** Another page may have opened or closed some. */
  async refresh(): Promise<void> {
    await this.look();
    if (!this.list.some(({ id }) => id === this.chosen)) this.chosen = this.list[0]?.id ?? this.chosen;
  }

  private async look(): Promise<void> {
    const { changes } = this;
    const numbers = Array.from({ length: most }, (_, index) => index + 1);
    const found = await Promise.all(numbers.map((number) => api.findTerminal(this.place(number))));
    if (changes !== this.changes) return this.look();
    this.list = numbers.flatMap((number, index) => {
      const shell = found[index]?.shell;
      return shell ? [{ id: `${this.place(number)}:${shell}`, number }] : [];
    });
  }

  get hasRoom(): boolean {
    return this.list.length < most;
  }

  async add(): Promise<void> {
    // Another page may have opened some, too.
    await this.look();
    if (this.hasRoom) await this.open();
  }

  private async open(): Promise<void> {
    const before = this.chosen;
    const numbers = new Set(this.list.map(({ number }) => number));
    let number = 1;
    while (numbers.has(number)) number++;
    const place = this.place(number);
    keep(sizeOf(place), neverSeen);
    const { shell } = await api.openTerminal(place, this.folder.path);
    this.changes++;
    const added = { id: `${place}:${shell}`, number };
    // Whoever asks twice at once gets one.
    const others = this.list.filter(({ id }) => id !== added.id);
    this.list = [...others, added].sort((one, other) => one.number - other.number);
    if (!before || this.chosen === before) this.chosen = added.id;
  }

  async close(id: string): Promise<void> {
    await api.closeTerminal(id);
    this.changes++;
    localStorage.removeItem(sizeOf(id));
    const at = this.list.findIndex((other) => other.id === id);
    this.list = this.list.filter((other) => other.id !== id);
    if (this.chosen === id) this.chosen = (this.list[at] ?? this.list.at(-1))?.id ?? '';
  }
}
