// Reads git's patches.

interface Hunk {
  /** Where its new lines begin, counted from 1. */
  start: number;
  before: string[];
  now: string[];
  /** Whether its last lines end the file without a line's end. */
  isCutBefore: boolean;
  isCutNow: boolean;
}

export function hunksOf(patch: string): Hunk[] {
  const hunks: Hunk[] = [];
  let last = '';
  for (const line of patch.replace(/\n$/, '').split('\n')) {
    const head = /^@@ -\d+(?:,\d+)? \+(\d+)(?:,(\d+))? @@/.exec(line);
    const hunk = hunks.at(-1);
    if (head) {
      // Without new lines it names the one before them.
      const start = Number(head[1]) + (head[2] === '0' ? 1 : 0);
      hunks.push({ start, before: [], now: [], isCutBefore: false, isCutNow: false });
    } else if (hunk) {
      const sign = line[0];
      if (sign === '\\') {
        if (last !== '+') hunk.isCutBefore = true;
        if (last !== '-') hunk.isCutNow = true;
      }
      if (sign === '-' || sign === ' ') hunk.before.push(line.slice(1));
      if (sign === '+' || sign === ' ') hunk.now.push(line.slice(1));
      last = sign ?? '';
    }
  }
  return hunks;
}

const withoutReturn = (line = '') => line.replace(/\r$/, '');

/** The text before the patch, made from the one behind it; null when the two don't fit. */
export function undo(text: string, patch: string): string | null {
  const lines = text.split('\n');
  for (const { start, before, now, isCutBefore, isCutNow } of hunksOf(patch).reverse()) {
    const fits = now.every((line, index) => withoutReturn(lines[start - 1 + index]) === withoutReturn(line));
    if (!fits) return null;
    lines.splice(start - 1, now.length, ...before.map(withoutReturn));
    if (isCutNow && !isCutBefore) lines.push('');
    if (isCutBefore && !isCutNow) lines.pop();
  }
  return lines.join('\n');
}

/** What a patch tells of both texts, and the numbers of the newer one's lines. */
export function sidesOf(patch: string): { before: string; now: string; numbers: number[] } {
  const hunks = hunksOf(patch);
  // Each line has its end, or the last one would seem to change when others come behind it. One without a number
  // stands between the hunks.
  const join = (pick: (hunk: Hunk) => string[], isCut = false) =>
    hunks
      .map((hunk) => pick(hunk).map((line) => `${line}\n`).join(''))
      .join('⋯\n')
      .slice(0, isCut ? -1 : undefined);
  const numbers = hunks.flatMap(({ start, now }, index) => [
    ...(index > 0 ? [0] : []),
    ...now.map((_, line) => start + line),
  ]);
  const last = hunks.at(-1);
  return {
    before: join(({ before }) => before, last?.isCutBefore),
    now: join(({ now }) => now, last?.isCutNow),
    numbers,
  };
}
