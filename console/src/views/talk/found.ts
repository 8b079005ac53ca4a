// Marks words on the page without changing it.

/** Where an element says the words, whatever elements they are spread over. */
export function rangesOf(element: Element, words: string): Range[] {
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

/** Colours all of them, and one of them more. */
export function mark(ranges: Range[], chosen?: Range): void {
  // Older browsers scroll there, without colours.
  if (typeof Highlight === 'undefined') return;
  CSS.highlights.set('found', new Highlight(...ranges));
  CSS.highlights.set('chosen', chosen ? new Highlight(chosen) : new Highlight());
}
