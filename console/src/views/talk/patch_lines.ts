// The lines of a small patch, as its card shows them.

export interface PatchLine {
  kind: 'same' | 'added' | 'removed';
  /** In the new text; 0 where it has none. */
  number: number;
  text: string;
  /** Which letters differ from the line in whose place it stands, or that stands in its place. */
  differs?: readonly [from: number, to: number];
}

/** The places of a file that a patch changes, each with the lines around it. */
export function placesOf(patch: readonly string[]): PatchLine[][] {
  const places: PatchLine[][] = [];
  let number = 1;
  for (const line of patch) {
    const head = /^@@ -\d+(?:,\d+)? \+(\d+)/.exec(line);
    if (head || places.length === 0) places.push([]);
    if (head) number = Number(head[1]);
    if (head || line.startsWith('\\')) continue;
    const kind = line.startsWith('+') ? 'added' : line.startsWith('-') ? 'removed' : 'same';
    places.at(-1)?.push({ kind, number: kind === 'removed' ? 0 : number++, text: line.slice(1) });
  }
  places.forEach(compare);
  return places;
}

/** Lines that came stand behind those that went. When there are as many, each took the place of another. */
function compare(lines: PatchLine[]): void {
  for (let at = 0; at < lines.length; at++) {
    const count = (from: number, kind: PatchLine['kind']) => {
      let end = from;
      while (lines[end]?.kind === kind) end++;
      return end - from;
    };
    const removed = count(at, 'removed');
    if (removed === 0) continue;
    const added = count(at + removed, 'added');
    for (let index = at; added === removed && index < at + removed; index++) {
      const [before, now] = [lines[index], lines[index + removed]];
      if (before && now) markWords(before, now);
    }
    at += removed + added - 1;
  }
}

const isWord = (letter = '') => /[\p{L}\p{N}_]/u.test(letter);

function markWords(before: PatchLine, now: PatchLine): void {
  const [a, b] = [before.text, now.text];
  const shorter = Math.min(a.length, b.length);
  let from = 0;
  while (from < shorter && a[from] === b[from]) from++;
  let end = 0;
  while (end < shorter - from && a.at(-1 - end) === b.at(-1 - end)) end++;
  // Whole words are easier to read than parts of them.
  while (from > 0 && isWord(a[from - 1]) && (isWord(a[from]) || isWord(b[from]))) from--;
  while (end > 0 && isWord(a.at(-end)) && (isWord(a.at(-end - 1)) || isWord(b.at(-end - 1)))) end--;
  // Two lines that share next to nothing differ as a whole.
  if (from + end < shorter / 4) return;
  before.differs = [from, a.length - end];
  now.differs = [from, b.length - end];
}
