// Finds what differs between two texts: lines first, so that hundreds of changes in a large file take no time.
import { Change, diff } from '@codemirror/merge';

/** More lines than there are letters, leaving out those that belong in pairs. */
const mostLines = 0xf800;

/** The same few letters again and again: finding where they fit best takes seconds. */
const repeated = /(.{1,9}?)\1{500}/s;

/** What differs within lines. */
function compareLetters(before: string, now: string): readonly Change[] {
  const isSlow = before.length + now.length > 50_000 && (repeated.test(before) || repeated.test(now));
  if (isSlow) return [new Change(0, before.length, 0, now.length)];
  return diff(before, now, { scanLimit: 500, timeout: 50 });
}

interface Side {
  /** One for each line. */
  letters: string;
  /** Where each line begins, and where the last one ends. */
  places: number[];
}

function sideOf(text: string, known: Map<string, string>): Side {
  const places = [0];
  let letters = '';
  for (const line of text.split(/(?<=\n)/)) {
    let letter = known.get(line);
    if (letter === undefined) {
      letter = String.fromCharCode(known.size < 0xd800 ? known.size : known.size + 0x800);
      known.set(line, letter);
    }
    letters += letter;
    places.push((places.at(-1) ?? 0) + line.length);
  }
  return { letters, places };
}

export function compare(before: string, now: string): readonly Change[] {
  const known = new Map<string, string>();
  const [a, b] = [sideOf(before, known), sideOf(now, known)];
  // Two different texts need no care.
  if (known.size > mostLines) return diff(before, now, { scanLimit: 1000, timeout: 300 });
  return diff(a.letters, b.letters, { scanLimit: 100_000, timeout: 300 }).flatMap((lines) => {
    const [fromA = 0, toA = 0] = [a.places[lines.fromA], a.places[lines.toA]];
    const [fromB = 0, toB = 0] = [b.places[lines.fromB], b.places[lines.toB]];
    const letters = compareLetters(before.slice(fromA, toA), now.slice(fromB, toB));
    return letters.map((it) => new Change(it.fromA + fromA, it.toA + fromA, it.fromB + fromB, it.toB + fromB));
  });
}
