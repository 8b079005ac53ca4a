// Which steps of a run fold into one line: those that went well and follow each other without a word.
import type { ToolCallBlock } from '../../api/types';
import type { Conversation } from '../../stores/conversation.svelte';
import { blocksOf, type Entry, type ToolRun } from '../../stores/transcript.svelte';
import { isOver } from './tools/cards';

export interface Step {
  call: ToolCallBlock;
  run: ToolRun;
}

/** Steps behind one line. */
export interface Fold {
  steps: readonly Step[];
  isOpen: boolean;
  toggle(): void;
}

/** What stands in the talk: an entry, or what of it is in sight. */
export interface Row {
  entry: Entry;
  /** Begins with this line, behind the words of the entry. */
  fold?: Fold;
  /** Calls that are behind a line, by their ids. */
  folded?: ReadonlySet<string>;
}

/** With fewer of them a line would save nothing. */
const enough = 3;
/** How many replies stay in sight while the agent works. */
const newest = 3;

/** The first entry that nothing folds from on: the agent hasn't gone on from there. */
export function firstOpen(entries: readonly Entry[], isRunning: boolean): Entry | undefined {
  let at = entries.length - 1;
  if (isRunning) for (let left = newest; left > 1 && entries[at - 1]?.message.role === 'assistant'; left--) at--;
  return entries[at];
}

/** Something is to be told of it besides its steps. */
const hasNews = ({ message, calls, isLost }: Entry) =>
  isLost ||
  calls.length === 0 ||
  message.stopReason === 'aborted' ||
  Boolean(message.errorMessage || message.transcriptNotices?.length);

const hasOpenThinking = ({ key, message }: Entry, opened: ReadonlySet<string>) =>
  blocksOf(message).some(({ type }, index) => type === 'thinking' && opened.has(`${key}:${index}`));

/** Folds what stands before `open`, but for what somebody has opened, or looks for. */
export function rowsOf(
  { unfolded, branches }: Pick<Conversation, 'unfolded' | 'branches'>,
  entries: readonly Entry[],
  open: Entry | undefined,
  wanted: (entry: Entry) => boolean,
): Row[] {
  const rows: Row[] = [];
  const opened = new Set(Object.keys(unfolded).filter((name) => unfolded[name]));
  let group: Entry[] = [];
  const end = () => {
    rows.push(...fold(group, opened, unfolded, wanted));
    group = [];
  };
  let isBelow = false;
  let place = branches.find(entries[0]?.id ?? null);
  for (const entry of entries) {
    isBelow ||= entry === open;
    // The way to another branch stands where it begins.
    const before = place;
    place = branches.find(entry.id);
    const isStep = !isBelow && !entry.isLive && entry.message.role === 'assistant';
    if (!isStep || entry.says || place !== before) end();
    if (isStep) group.push(entry);
    else rows.push({ entry });
  }
  end();
  return rows;
}

function fold(
  group: readonly Entry[],
  opened: ReadonlySet<string>,
  unfolded: Record<string, boolean>,
  wanted: (entry: Entry) => boolean,
): Row[] {
  const steps = group.flatMap(({ calls, runs }) =>
    calls.flatMap((call) => {
      const run = runs[call.id];
      return run && isOver(call, run) ? [{ call, run }] : [];
    }),
  );
  if (steps.length < enough) return group.map((entry) => ({ entry }));
  // Older entries may still join them, so any of them can tell.
  const names = group.map(({ key }) => `steps:${key}`);
  const isOpen = names.some((name) => opened.has(name));
  const toggle = () => {
    for (const name of names) if (name in unfolded) unfolded[name] = false;
    if (!isOpen) unfolded[names[0] ?? ''] = true;
  };
  const over = new Set(steps.map(({ call }) => call));
  return group.flatMap((entry, index) => {
    const row: Row = { entry };
    if (index === 0) row.fold = { steps, isOpen, toggle };
    if (isOpen || wanted(entry)) return [row];
    const gone = entry.calls.filter((call) => over.has(call) && !opened.has(`${entry.key}:${call.id}`));
    row.folded = new Set(gone.map(({ id }) => id));
    const isGone = index > 0 && gone.length === entry.calls.length && !hasNews(entry) && !hasOpenThinking(entry, opened);
    return isGone ? [] : [row];
  });
}
