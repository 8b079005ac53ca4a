// The messages of a conversation, from the stored pages and from the stream, in their order.
import { tick } from 'svelte';
import type { Block, Message, SessionContext, ToolResult } from '../api/types';
import { wasCancelled } from './endings.svelte';

const isText = (value: unknown) => typeof value === 'string';
const isSound = (block: Block | null) =>
  isText(block?.type) &&
  (block?.type !== 'text' || isText(block.text)) &&
  (block?.type !== 'thinking' || isText(block.thinking)) &&
  (block?.type !== 'image' || isText(block.source?.url ?? ''));

/** Other programs write sessions and results, too. One odd part must not keep the others from being shown. */
const soundBlocks = (content: unknown): Block[] =>
  Array.isArray(content) ? content.map((block) => (isSound(block) ? block : { type: 'text', text: '' })) : [];

function leaveOutOddParts(message: Message): void {
  const { content } = message;
  if (!isText(content)) message.content = soundBlocks(content);
  if (!isText(message.errorMessage)) delete message.errorMessage;
}

export class ToolRun {
  state = $state<'running' | 'done' | 'failed' | 'cancelled' | 'interrupted'>('running');
  result = $state.raw<ToolResult | null>(null);
  milliseconds = $state<number | null>(null);
  /** Of a stored result. */
  endedAt: number | null = null;

  constructor(readonly startedAt: number | null) {}

  show(result?: ToolResult | null): void {
    this.result = { content: soundBlocks(result?.content), details: result?.details };
  }

  finish(result: ToolResult | undefined, isError: boolean): void {
    this.show(result);
    this.state = !isError ? 'done' : wasCancelled(this.result?.content) ? 'cancelled' : 'failed';
    if (this.startedAt !== null) this.milliseconds = Date.now() - this.startedAt;
  }
}

export class Entry {
  /** Null until it is known to be stored. */
  id = $state<string | null>(null);
  message = $state.raw<Message>({ role: '' });
  /** Still growing. */
  isLive = $state(false);
  /** Was seen, but never stored: the program ended too early. */
  isLost = $state(false);
  /** Of its tool calls, by their ids: some services use the same ones again in later messages. */
  runs = $state.raw<Record<string, ToolRun>>({});
  readonly calls = $derived(blocksOf(this.message).filter((block) => block.type === 'toolCall'));
  /** There are words in it, and not only steps. */
  readonly says = $derived(blocksOf(this.message).some((block) => block.type === 'text' && /\S/.test(block.text)));
  /** The last stored entry that belongs to it: itself, or a tool's result. */
  end: string | null = null;

  constructor(
    readonly key: number,
    message: Message,
    id: string | null,
  ) {
    this.message = message;
    this.id = this.end = id;
  }

  begin(toolCallId: string): void {
    // Whoever comes later hears of it again.
    const { timestamp } = this.message;
    const startedAt = this.id && timestamp ? Math.min(timestamp, Date.now()) : Date.now();
    this.runs = { ...this.runs, [toolCallId]: new ToolRun(startedAt) };
  }

  finish(toolCallId: string, result: ToolResult, isError: boolean): void {
    let run = this.runs[toolCallId];
    if (!run) this.runs = { ...this.runs, [toolCallId]: (run = new ToolRun(null)) };
    if (run.state === 'running' || run.state === 'interrupted') run.finish(result, isError);
  }

  /** Takes the form that the session has, and keeps what was cut from it there. */
  store(message: Message, id: string | null): void {
    const shown = blocksOf(this.message);
    const content = message.content;
    if (Array.isArray(content)) {
      message.content = content.map((block, index) => {
        const old = shown[index];
        return block.type === 'thinking' && old?.type === 'thinking' && !old.deferred ? old : block;
      });
    }
    this.message = message;
    this.isLive = this.isLost = false;
    this.id = id;
    this.end ??= id;
  }

  /** Puts the whole thinking in place of its beginning. */
  reveal(index: number, thinking: string): void {
    const content = blocksOf(this.message).with(index, { type: 'thinking', thinking });
    this.message = { ...this.message, content };
  }
}

export function blocksOf(message: Message): Block[] {
  const content = message.content ?? [];
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}

export const textOf = (message: Message) =>
  blocksOf(message)
    .flatMap((block) => (block.type === 'text' ? [block.text] : []))
    .join('\n');

const nameOf = ({ role, timestamp }: Message) => (timestamp === undefined ? null : `${role} ${timestamp}`);

/** What there was of a conversation when a page of it was asked for, and the ids of what was known to be stored. */
export type Seen = ReadonlyMap<Entry, string | null>;

export class Transcript {
  entries = $state.raw<readonly Entry[]>([]);
  hasOlder = $state(false);
  /** Entries are being added before the others. */
  isPrepending = $state(false);
  private oldest: string | null = null;
  private nextKey = 0;
  private readonly known = new WeakSet<ToolRun>();
  /** Results of calls that are further back than what was read, by their entries. */
  private readonly strays = new Map<string, Message>();
  /** The calls whose replies are still being read, and what has come of them already. */
  private readonly early = new Map<string, { result: ToolResult; isError: boolean } | null>();

  /** Where the next older page ends. */
  get edge(): string | null {
    return this.hasOlder ? this.oldest : null;
  }
  get seen(): Seen {
    return new Map(this.entries.map((entry) => [entry, entry.id]));
  }
  get last(): Entry | undefined {
    return this.entries.at(-1);
  }

  clear(): void {
    this.entries = [];
    this.hasOlder = false;
  }

  cutFrom(entry: Entry): void {
    this.entries = this.entries.slice(0, this.entries.indexOf(entry));
  }

  /**
   * Takes the newest page, which was asked for when `seen` was all. What has come or was stored since stays behind it;
   * so does what isn't stored yet, unless nothing is under way any more: then it never will be. A page aside from where
   * the agent works has none of it. Says whether the page left entries behind, which are on another branch then.
   */
  takeNewest(page: SessionContext, seen: Seen, isSettled: boolean, isAside: boolean): boolean {
    const fresh = this.build(page);
    const first = fresh[0] ? this.entries.indexOf(fresh[0]) : -1;
    const stored = new Set(fresh);
    const later = this.entries
      .slice(Math.max(first, 0))
      .filter((entry) => !stored.has(entry) && !seen.get(entry) && (entry.isLost || !isAside));
    if (isSettled) {
      for (const entry of later)
        if (seen.has(entry) && entry.id === null) {
          entry.isLost = true;
          entry.isLive = false;
        }
    }
    // Before the beginning of a branch stands nothing but what was on another one.
    const older = this.entries.slice(0, Math.max(first, 0)).filter(({ isLost }) => page.hasMore || isLost);
    for (const [id, result] of this.strays) this.takeResult(result, id, older);
    const entries = [...new Set([...older, ...fresh])];
    for (const entry of later) {
      // It goes together with what it follows, to which somebody may have gone since.
      const before = seen.has(entry) && !entry.isLive ? this.entries[this.entries.indexOf(entry) - 1] : undefined;
      const place = before ? entries.indexOf(before) + 1 : entries.length;
      // What was lost stays where it was said.
      if (!before || place > 0) entries.splice(entry.isLost ? place : entries.length, 0, entry);
    }
    const kept = new Set(entries);
    const hasLeft = this.entries.some((entry) => !kept.has(entry));
    if (first < 0 && this.entries[0] && stored.has(this.entries[0])) this.prepend();
    this.entries = entries;
    for (const [id, end] of this.early) {
      if (this.caller(id)?.runs[id]) continue;
      if (end) this.finish(id, end.result, end.isError);
      else this.begin(id);
    }
    if (first < 0 || !page.hasMore) {
      this.oldest = page.oldestEntryId;
      this.hasOlder = page.hasMore;
    }
    return hasLeft;
  }

  takeOlder(page: SessionContext): void {
    this.prepend();
    const strays = [...this.strays];
    this.strays.clear(); // those of this page come before them
    const older = this.build(page);
    for (const [id, result] of strays) this.takeResult(result, id, older);
    // Entries that follow each other in a circle have no first one.
    this.hasOlder = page.hasMore && !this.entries.some(({ id }) => id !== null && id === page.oldestEntryId);
    this.entries = [...new Set([...older, ...this.entries])];
    this.oldest = page.oldestEntryId;
  }

  private prepend(): void {
    this.isPrepending = true;
    void tick().then(() => (this.isPrepending = false));
  }

  private build(page: SessionContext): Entry[] {
    const shown = new Map<string | null, Entry>();
    // Several may share a name, so it counts only until they are stored.
    for (const entry of this.entries) shown.set(entry.id ?? nameOf(entry.message), entry);
    shown.delete(null);
    const entries: Entry[] = [];
    page.messages.forEach((message, index) => {
      leaveOutOddParts(message);
      const id = page.entryIds[index] ?? null;
      if (message.role === 'toolResult') {
        this.takeResult(message, id, entries);
        return;
      }
      const known = shown.get(id) ?? shown.get(nameOf(message));
      known?.store(message, id);
      entries.push(known ?? new Entry(this.nextKey++, message, id));
    });
    return entries;
  }

  /** Shows a message of the stream, or what it has grown to. */
  show(message: Message, isLive: boolean): void {
    leaveOutOddParts(message);
    const name = nameOf(message);
    // Only the newest few can still change.
    let entry = this.entries.slice(-8).findLast((entry) => name !== null && nameOf(entry.message) === name);
    if (!entry && message.role === 'assistant' && this.last?.isLive) entry = this.last;
    if (entry) {
      entry.message = message;
    } else {
      entry = new Entry(this.nextKey++, message, null);
      this.entries = [...this.entries, entry];
    }
    entry.isLive = isLive;
  }

  /** Tells which entry a message of the stream has become. */
  name(message: Message, id: string): void {
    const entry = this.entries.findLast((entry) => nameOf(entry.message) === nameOf(message));
    if (entry) entry.id = entry.end = id;
  }

  /** The message that asked for a tool. */
  caller(toolCallId: string, entries = this.entries): Entry | undefined {
    return entries.findLast(({ calls }) => calls.some(({ id }) => id === toolCallId));
  }

  begin(toolCallId: string): void {
    const caller = this.caller(toolCallId);
    caller?.begin(toolCallId);
    if (!caller) this.early.set(toolCallId, null);
  }

  finish(toolCallId: string, result: ToolResult, isError: boolean): void {
    const caller = this.caller(toolCallId);
    caller?.finish(toolCallId, result, isError);
    if (!caller) this.early.set(toolCallId, { result, isError });
  }

  takeResult(result: Message, id: string | null, entries = this.entries): void {
    const { toolCallId, isError, timestamp } = result;
    if (!toolCallId) return;
    const caller = this.caller(toolCallId, entries);
    if (!caller) {
      if (id) this.strays.set(id, result);
      return;
    }
    if (id) {
      caller.end = id;
      this.strays.delete(id);
    }
    caller.finish(toolCallId, { content: blocksOf(result), details: result.details }, isError ?? false);
    const run = caller.runs[toolCallId];
    if (run && id) run.endedAt = timestamp ?? null;
  }

  /**
   * The tool runs that nobody here has seen, by the replies that asked for them, and each only once. Calls of one
   * reply run side by side: nothing tells how long each of them took.
   */
  takeUntimed(): Map<string, ToolRun> {
    const untimed = new Map<string, ToolRun>();
    for (const { id, runs } of this.entries) {
      const [run, ...others] = Object.values(runs);
      if (!id || !run || others.length > 0 || run.milliseconds !== null || run.endedAt === null) continue;
      if (!this.known.has(run)) untimed.set(id, run);
      this.known.add(run);
    }
    return untimed;
  }

  /** Nothing grows any more. */
  settle(): void {
    this.early.clear();
    for (let index = this.entries.length - 1; index >= 0; index--) {
      const entry = this.entries[index];
      if (!entry || entry.message.role === 'user') break;
      entry.isLive = false;
      for (const run of Object.values(entry.runs)) if (run.state === 'running') run.state = 'interrupted';
    }
  }

  /** Takes away a reply that failed and is asked for again. */
  dropFailed(): void {
    const last = this.last;
    if (last?.id === null && last.message.role === 'assistant') this.cutFrom(last);
  }
}
