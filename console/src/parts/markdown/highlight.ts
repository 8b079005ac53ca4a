// Colours for code, loaded when the first code is shown.
import highlighter from 'highlight.js/lib/common';
import { keepMarked } from './redraw';

export function highlight(element: HTMLElement): void {
  const language = /language-([\w+#-]+)/.exec(element.className)?.[1];
  const text = element.textContent ?? '';
  if (!language || !highlighter.getLanguage(language) || text.length > 100_000) return;
  // It reads a word anew from each of its letters: one of 90,000 takes it half a minute, in which the page stands still.
  if (text.match(/[\p{L}\p{M}\p{N}\p{Cf}_$.-]+|\s+/gu)?.some(({ length }) => length > 1000)) return;
  // The highlighter escapes the text itself.
  const { value } = highlighter.highlight(text, { language, ignoreIllegals: true });
  keepMarked(element, () => (element.innerHTML = value));
}
