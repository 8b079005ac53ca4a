// Draws HTML where some of it stands already.

/** Changes only what differs: somebody may be marking or clicking the rest. The HTML must be clean. */
export function redraw(place: Element, html: string): void {
  const wanted = document.createElement('template');
  wanted.innerHTML = html;
  makeLike(place, wanted.content);
}

function makeLike(place: Node, wanted: Node): void {
  // Buttons are the page's own, as Markdown has none.
  const drawn = [...place.childNodes].filter((node) => !(node instanceof HTMLButtonElement));
  const next = [...wanted.childNodes];
  for (const old of drawn.slice(next.length)) old.remove();
  next.forEach((node, at) => {
    const old = drawn[at];
    if (!old) place.appendChild(node);
    else if (old instanceof Text && node instanceof Text) changeText(old, node.data);
    else if (old instanceof Element && node instanceof Element && tagOf(old) === tagOf(node)) makeLike(old, node);
    else old.replaceWith(node);
  });
}

/** What is marked before the first other letter stays marked. */
function changeText(node: Text, text: string): void {
  const { data } = node;
  if (data === text) return;
  let same = 0;
  while (same < data.length && data[same] === text[same]) same++;
  node.replaceData(same, data.length - same, text.slice(same));
}

/** All of an element but what is in it, and the tab stop that the page gives to what scrolls. */
function tagOf(element: Element): string {
  const attributes = [...element.attributes].filter(({ name }) => name !== 'tabindex');
  return [element.localName, ...attributes.map(({ name, value }) => `${name}=${value}`)].join('\n');
}

/** Lets `draw` put the same text into other elements. What somebody has marked in it stays marked. */
export function keepMarked(element: Element, draw: () => void): void {
  const selection = getSelection();
  const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = selection ?? {};
  const from = lettersBefore(element, anchorNode, anchorOffset);
  const to = lettersBefore(element, focusNode, focusOffset);
  draw();
  if (from === null && to === null) return;
  const [start, startAt] = from === null ? [anchorNode, anchorOffset] : placeBehind(element, from);
  const [end, endAt] = to === null ? [focusNode, focusOffset] : placeBehind(element, to);
  if (start && end) selection?.setBaseAndExtent(start, startAt, end, endAt);
}

/** How many letters of an element stand before a place in it; nothing when that lies elsewhere. */
function lettersBefore(element: Element, node: Node | null, offset: number): number | null {
  if (!node || !element.contains(node)) return null;
  const range = new Range();
  range.setStart(element, 0);
  range.setEnd(node, offset);
  return range.toString().length;
}

function placeBehind(element: Element, letters: number): [Node, number] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let left = letters; walker.nextNode();) {
    const { length } = walker.currentNode as Text;
    if (left <= length) return [walker.currentNode, left];
    left -= length;
  }
  return [element, element.childNodes.length];
}
