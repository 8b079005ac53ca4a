// Markdown from models, made safe for the page.
import DOMPurify from 'dompurify';
import MarkdownIt from 'markdown-it';

// Few pieces are quick to lay out, and small ones quick to draw again.
const enough = 2000;

const markdown = new MarkdownIt({ html: false, linkify: true });
const { escapeHtml } = markdown.utils;

// A picture's address would tell its host that it was read, so it is a link that the person may follow.
markdown.renderer.rules.image = (tokens, index) => {
  const token = tokens[index];
  const address = escapeHtml(String(token?.attrGet('src') ?? ''));
  return `<a href="${address}">${escapeHtml(token?.content || address)}</a>`;
};

DOMPurify.addHook('afterSanitizeAttributes', (node) => {
  if (node.tagName !== 'A') return;
  node.setAttribute('target', '_blank');
  node.setAttribute('rel', 'noopener noreferrer');
});

export function toHtml(text: string): string {
  return DOMPurify.sanitize(markdown.render(text), {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'form', 'input', 'button', 'img'],
    FORBID_ATTR: ['style', 'id', 'name'],
  });
}

/**
 * Cuts a long text into pieces that look the same when drawn one by one. While a text grows only its last
 * piece changes, so the cost of drawing doesn't grow with the text.
 */
export function cut(text: string): string[] {
  // A link's address may stand anywhere in the text.
  if (/^ {0,3}\[[^\]]+\]:/m.test(text)) return [text];
  const pieces: string[] = [];
  let start = 0;
  let fence = '';
  let afterBlank = false;
  for (let at = 0; at < text.length; ) {
    const end = text.indexOf('\n', at);
    const line = text.slice(at, end < 0 ? text.length : end);
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1];
    // An indented line or an item may belong to the list before it.
    if (afterBlank && !fence && at - start > enough && /^(?![-+*] |\d+[.)] )\S/.test(line)) {
      pieces.push(text.slice(start, at));
      start = at;
    }
    if (fence) {
      if (mark?.startsWith(fence) && line.trim() === mark) fence = '';
    } else if (mark) {
      fence = mark;
    }
    afterBlank = line.trim() === '';
    at = end < 0 ? text.length : end + 1;
  }
  pieces.push(text.slice(start));
  return pieces;
}
