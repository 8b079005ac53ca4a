import { tick } from 'svelte';

/** Where fingers type, a keyboard comes with the focus and covers half of the page. */
export const isTouched = matchMedia('(hover: none) and (pointer: coarse)').matches;

/** Lets the keyboard go on here when what had the focus has left the page. */
export async function catchFocus(find: () => HTMLElement | null | undefined): Promise<void> {
  await tick();
  if (document.activeElement === document.body) find()?.focus({ preventScroll: true });
}

/** Only the newest wish counts: two views may open at once. */
let giveUp = () => {};

/**
 * Takes the keyboard to what is only just being loaded. Returns how to give up, which also happens after a while, and
 * when the person goes elsewhere.
 */
export function focusWhenThere(find: () => HTMLElement | null | undefined): () => void {
  giveUp();
  const before = document.activeElement;
  const observer = new MutationObserver(look);
  const over = new AbortController();
  const stop = () => {
    observer.disconnect();
    over.abort();
  };
  const wait = setTimeout(stop, 5000);
  giveUp = stop;
  // Also who stays goes elsewhere, once they click or write there.
  for (const event of ['pointerdown', 'input']) addEventListener(event, stop, { capture: true, signal: over.signal });
  function look() {
    // Rows of lists are there before they are seen.
    const first = find();
    const found = first?.checkVisibility({ visibilityProperty: true }) ? first : null;
    const isElsewhere = document.activeElement !== before && document.activeElement !== document.body;
    if (!found && !isElsewhere) return;
    clearTimeout(wait);
    stop();
    if (isElsewhere) return;
    found?.scrollIntoView({ block: 'nearest' });
    found?.focus({ preventScroll: true });
  }
  observer.observe(document.body, { childList: true, subtree: true, attributes: true, attributeFilter: ['disabled', 'style', 'data-first', 'data-text'] });
  look();
  return stop;
}

/** For a form that unfolds below a button, which may stand at the window's edge: whoever opens it goes on there. */
export function showWhole(form: HTMLElement): void {
  form.scrollIntoView({ block: 'nearest' });
  // Nobody has pressed anything where it comes with its page, which may lead elsewhere.
  if (isTouched || document.activeElement === document.body) return;
  form.querySelector<HTMLElement>('input, select, textarea')?.focus({ preventScroll: true });
}

/** Somebody is in a text: in a field, a file or a terminal. */
export const isTyping = () => document.activeElement?.matches(':read-write, [data-text]') === true;

/** The message box is where most people go on. */
export const messageBox = () => document.getElementById('message');
