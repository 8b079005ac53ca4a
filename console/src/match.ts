// How well a name fits what someone typed.

/**
 * 0 when it doesn't. Best is its beginning, then the beginning of a word, then letters anywhere, then letters in their
 * order with others between them. Every word that was typed must fit.
 */
export function fit(name: string, typed: string): number {
  const text = name.toLowerCase();
  const words = typed.toLowerCase().split(/\s+/).filter(Boolean);
  let sum = 0;
  for (const word of words) {
    const points = fitWord(text, word);
    if (points === 0) return 0;
    sum += points;
  }
  return sum / Math.max(words.length, 1) + 1 / (10 + text.length);
}

function fitWord(text: string, word: string): number {
  const at = text.indexOf(word);
  if (at === 0) return 5;
  // What stands behind the last slash is a file's own name.
  if (at > 0 && text.lastIndexOf('/') < at && /[^\p{L}\p{N}]/u.test(text[at - 1] ?? '')) return 4;
  for (let next = at; next >= 0; next = text.indexOf(word, next + 1))
    if (/[^\p{L}\p{N}]/u.test(text[next - 1] ?? ' ')) return 3.5;
  if (at > 0) return 2;
  // Letters that are far from each other, or begin in the middle of a word, were hardly meant.
  for (let first = text.indexOf(word[0] ?? ''); first >= 0; first = text.indexOf(word[0] ?? '', first + 1)) {
    if (/[\p{L}\p{N}]/u.test(text[first - 1] ?? ' ')) continue;
    let place = first;
    for (const letter of word.slice(1)) if (place >= 0) place = text.indexOf(letter, place + 1) || -1;
    if (place >= 0 && place - first < 2 * word.length + 2) return 1;
  }
  return 0;
}
