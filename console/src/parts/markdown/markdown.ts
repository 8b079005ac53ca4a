// Markdown from models, made safe for the page.
import DOMPurify from 'dompurify';
import MarkdownIt from 'markdown-it';

// Few pieces are quick to lay out, and small ones quick to draw again.
const enough = 2000;

const markdown = new MarkdownIt({ html: false, linkify: true });
const { escapeHtml } = markdown.utils;

// A picture's address would tell its host that it was read, so it is a link that the person may follow.
markdown.renderer.rules.image = (tokens, index, _, env) => {
  const token = tokens[index];
  const address = String(token?.attrGet('src') ?? '');
  if (!env?.pictureOf) return linkTo(address, token?.content);
  return `<img src="${escapeHtml(address)}" alt="${escapeHtml(token?.content ?? '')}">`;
};
const linkTo = (address: string, name = '') =>
  `<a href="${escapeHtml(address)}" target="_blank" rel="noopener noreferrer">${escapeHtml(name || address)}</a>`;

// Its own way is a style attribute, which the page's policy forbids.
for (const cell of ['th_open', 'td_open']) {
  markdown.renderer.rules[cell] = (tokens, index, options, _, renderer) => {
    const token = tokens[index];
    const side = /text-align:(\w+)/.exec(String(token?.attrGet('style')))?.[1];
    if (token && side) token.attrs = [['align', side]];
    return renderer.renderToken(tokens, index, options);
  };
}

// "- [x]" is a task that is done. The page allows models no input fields, and nobody could tick them.
markdown.core.ruler.after('inline', 'tasks', ({ tokens }) => {
  tokens.forEach((token, index) => {
    const first = token.children?.[0];
    const mark = /^\[([ xX])\] /.exec(first?.content ?? '')?.[1];
    if (!first || !mark || tokens[index - 2]?.type !== 'list_item_open') return;
    first.content = (mark === ' ' ? '☐' : '☑') + first.content.slice(3);
    tokens[index - 2]?.attrSet('class', 'task');
  });
});

DOMPurify.addHook('afterSanitizeAttributes', (node) => {
  if (node.tagName !== 'A') return;
  node.setAttribute('target', '_blank');
  node.setAttribute('rel', 'noopener noreferrer');
});

const forbidden = ['style', 'form', 'input', 'button'];

/** What was drawn lately: scrolling back and forth shows the same again. */
const drawn = new Map<string, string>();

export function toHtml(piece: Pick<Piece, 'text' | 'fence'>, isGrowing: boolean): string {
  if (isGrowing) return draw(piece);
  const key = `${piece.fence}\n${piece.text}`;
  const html = drawn.get(key) ?? draw(piece);
  drawn.delete(key);
  drawn.set(key, html);
  if (drawn.size > 200) drawn.delete(drawn.keys().next().value ?? '');
  return html;
}

function draw({ text, fence }: Pick<Piece, 'text' | 'fence'>): string {
  return DOMPurify.sanitize(markdown.render(fence ? `${fence}\n${text}` : text), {
    USE_PROFILES: { html: true },
    FORBID_TAGS: [...forbidden, 'img'],
    FORBID_ATTR: ['style', 'id', 'name'],
  });
}

/** What is read out of it: the words, without their marks. */
export const wordsOf = (text: string) =>
  new DOMParser().parseFromString(markdown.render(text), 'text/html').body.textContent ?? '';

/** The address of a document's own picture; nothing for those that lie elsewhere. */
export type PictureOf = (address: string) => string | undefined;

/** A file of the project: its tags are kept where they mean something, and those that only lay out are dropped. */
export function documentToHtml(text: string, pictureOf: PictureOf): string {
  markdown.set({ html: true });
  const html = markdown.render(text, { pictureOf });
  markdown.set({ html: false });
  const place = DOMPurify.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: [...forbidden, 'div', 'span', 'center', 'font', 'picture', 'source', 'video', 'audio', 'track'],
    FORBID_ATTR: ['style', 'id', 'name', 'srcset', 'background'],
    RETURN_DOM: true,
  });
  if (!place) return '';
  // It belongs to no page yet, so nothing is fetched.
  for (const part of place.querySelectorAll(':not(td, th)[align]')) part.removeAttribute('align');
  for (const picture of place.querySelectorAll('img')) {
    const address = picture.getAttribute('src') ?? '';
    const own = pictureOf(address);
    if (own) picture.setAttribute('src', own);
    else picture.outerHTML = picture.closest('a') ? escapeHtml(picture.alt || address) : linkTo(address, picture.alt);
  }
  return place.innerHTML;
}

/** Part of a long text, which looks the same when it is drawn by itself. */
export interface Piece {
  /** Where in the text it begins. */
  start: number;
  text: string;
  /** The first line of the code block that it begins within. */
  fence: string;
}

/** Whether the last line may still turn out to belong to what stands before it, as one more item of a list does. */
const mayGoOn = (lines: string[]) => lines.at(-2) !== '' || /^(\s|\d|[*+-](\s|$))/.test(lines.at(-1) ?? '');

/**
 * Cuts a text into pieces where blocks begin, from where one of them began. While a text grows only its last piece
 * changes, so the cost of drawing doesn't grow with the text. Code is cut only meanwhile: in the end it is one block.
 */
export function cut(
  text: string,
  isGrowing: boolean,
  { start, fence }: Pick<Piece, 'start' | 'fence'> = { start: 0, fence: '' },
): Piece[] {
  const rest = text.slice(start);
  if (rest.length <= enough) return [{ start, text: rest, fence }];
  const lines = (fence ? `${fence}\n${rest}` : rest).split('\n');
  const places = [fence ? -fence.length - 1 : 0];
  for (const line of lines) places.push((places.at(-1) ?? 0) + line.length + 1);
  const blocks: ReturnType<typeof markdown.parse> = [];
  const known: Parameters<typeof markdown.parse>[1] & object = {};
  markdown.block.parse(lines.join('\n'), markdown, known, blocks);
  // A link's address may stand anywhere in the text.
  if (!isGrowing && known.references) return [{ start, text: rest, fence }];

  const pieces: Piece[] = [];
  let from = 0;
  let within = fence;
  const endPiece = (to: number, next: string) => {
    pieces.push({ start: start + from, text: rest.slice(from, to), fence: within });
    from = to;
    within = next;
  };
  const isLong = (line: number) => (places[line] ?? 0) - from > enough;
  for (const { level, map, type } of blocks) {
    if (level > 0 || !map) continue;
    const [first, end] = map;
    if (isLong(first) && !(isGrowing && first === lines.length - 1 && mayGoOn(lines))) endPiece(places[first] ?? 0, '');
    if (!isGrowing || type !== 'fence') continue;
    for (let line = first + 1; line < end - 1; line++) if (isLong(line)) endPiece(places[line] ?? 0, lines[first] ?? '');
  }
  endPiece(rest.length, '');
  return pieces;
}
