// Finds words in what was said, and marks them on the page without changing it.
import { blocksOf, type Entry } from '../../stores/transcript.svelte';

/** All that an entry says, with the name of what folds it. */
export function textsOf({ message, key, runs }: Entry): { text: string; fold: string }[] {
  const texts = blocksOf(message).map((block, index) => {
    const fold = `${key}:${index}`;
    if (block.type === 'text') return { text: block.text, fold: message.role === 'user' ? fold : '' };
    if (block.type === 'thinking') return { text: block.thinking, fold };
    if (block.type !== 'toolCall') return { text: '', fold: '' };
    const given = Object.values(block.arguments ?? {}).map((value) =>
      typeof value === 'string' ? value : JSON.stringify(value),
    );
    const output = runs[block.id]?.result?.content ?? [];
    const said = output.map((part) => (part.type === 'text' ? part.text : ''));
    return { text: [...given, ...said].join('\n'), fold: `${key}:${block.id}` };
  });
  return [...texts, { text: message.output ?? '', fold: '' }];
}

/** The names of what folds the words. */
export const foldsOf = (entry: Entry, words: string) =>
  textsOf(entry).flatMap(({ text, fold }) => (fold && text.toLowerCase().includes(words.toLowerCase()) ? [fold] : []));

/** Where an element says the words, whatever elements they are spread over. */
function rangesOf(element: Element, words: string): Range[] {
  const nodes: { node: Node; start: number }[] = [];
  let text = '';
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    nodes.push({ node: walker.currentNode, start: text.length });
    text += walker.currentNode.nodeValue ?? '';
  }
  const place = (at: number) => {
    const found = nodes.findLast(({ start }) => start <= at);
    return { node: found?.node ?? element, offset: at - (found?.start ?? 0) };
  };
  const ranges: Range[] = [];
  const wanted = words.toLowerCase();
  const said = text.toLowerCase();
  // A few letters grow when they change their case: then places would not fit.
  if (!wanted || said.length !== text.length) return ranges;
  for (let at = said.indexOf(wanted); at >= 0; at = said.indexOf(wanted, at + wanted.length)) {
    const from = place(at);
    const to = place(at + wanted.length - 1);
    const range = new Range();
    range.setStart(from.node, from.offset);
    range.setEnd(to.node, to.offset + 1);
    ranges.push(range);
  }
  return ranges;
}

let observer: MutationObserver | undefined;

/** Colours the words of what is found on the page, and one of them more. Returns that one. */
export function mark(page: Element, find: () => Element | null | undefined, words: string, nth: number): Range | undefined {
  const colour = () => {
    const element = find();
    const ranges = element ? rangesOf(element, words) : [];
    // Marks of Markdown and the like are counted, but not shown.
    const chosen = ranges[Math.min(nth, ranges.length - 1)];
    // Older browsers go there, without colours.
    if (typeof Highlight !== 'undefined') {
      CSS.highlights.set('found', new Highlight(...ranges));
      CSS.highlights.set('chosen', chosen ? new Highlight(chosen) : new Highlight());
    }
    return chosen;
  };
  unmark();
  // It is drawn anew when it comes into sight again, and code when its own colours come. Others still grow.
  observer = new MutationObserver(colour);
  observer.observe(page, { childList: true, characterData: true, subtree: true });
  return colour();
}

export function unmark(): void {
  observer?.disconnect();
  if (typeof Highlight !== 'undefined') CSS.highlights.clear();
}

/** Brings words to the middle of what scrolls around them within an element. */
export function center(words: Range, element: Element): void {
  let place = words.startContainer.parentElement;
  for (; place && place !== element; place = place.parentElement) {
    if (!/auto|scroll/.test(getComputedStyle(place).overflow)) continue;
    const room = place.getBoundingClientRect();
    const { top, bottom, left, right } = words.getBoundingClientRect();
    place.scrollTop += (top + bottom - room.top - room.bottom) / 2;
    if (left < room.left || right > room.right) place.scrollLeft += (left + right - room.left - room.right) / 2;
  }
}
