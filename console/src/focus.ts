// Who has the keyboard: what somebody types goes to what they have just opened, and otherwise to the message box.
import { tick } from 'svelte';
import { t } from './stores/preferences.svelte';

type Find = () => HTMLElement | null | undefined;

/** Where fingers type, a keyboard comes with the focus and covers half of the page. */
export const isTouched = matchMedia('(hover: none) and (pointer: coarse)').matches;

/** Fields, files and terminals. */
const takesText = ':read-write, [data-text]';

/** Nobody but a finger calls the keyboard of a touch screen up. */
export function giveKeys(place?: HTMLElement | null): void {
  if (!isTouched || !place?.matches(takesText)) place?.focus({ preventScroll: true });
}

/** Lets the keyboard go on here when what had the focus has left the page. */
export async function catchFocus(find: Find): Promise<void> {
  await tick();
  if (document.activeElement === document.body) giveKeys(find());
}

/** What takes the place of that which stands there now. */
export function next(selector: string): Find {
  const before = document.querySelector(selector);
  return () => {
    const now = document.querySelector<HTMLElement>(selector);
    return now === before ? null : now;
  };
}

/** The text that opens in a pane: with that path, or after another one. What has none shows something else there. */
export function textIn(pane: 'files' | 'changes', path = ''): Find {
  const text = path ? `[data-text="${CSS.escape(path)}"]` : '[data-text]';
  const own = `[data-pane=${pane}] ${text}`;
  const findText = path ? () => document.querySelector<HTMLElement>(own) : next(own);
  const findOther = next(`[data-pane=${pane}] .file > :is(.place, .pictures, video, audio, iframe, p[role])`);
  return () => findText() ?? findOther();
}

/** Milliseconds that a busy machine and a slow line may take together. */
const patience = 30_000;
/** Milliseconds after the last letter in which somebody is still in the middle of a line. */
const pause = 1000;

/** Has the keyboard until what was opened is there: a field, as only there characters are composed and texts pasted. */
let keeper: HTMLTextAreaElement | null = null;
/** Somebody types for what isn't there yet. */
export const isAwaited = () => keeper !== null && document.activeElement === keeper;
/** Only the newest wish counts: two views may open at once. */
let giveUp = () => {};
/** Somebody does something else: what they have typed stands in the message box. */
export const stopWaiting = () => giveUp();

function openKeeper(): HTMLTextAreaElement {
  const field = document.createElement('textarea');
  field.className = 'unseen';
  field.style.position = 'fixed';
  field.ariaLabel = t('moment');
  field.addEventListener('keydown', (event) => {
    // Held since it has opened what comes.
    if (event.repeat && !field.value) return event.preventDefault();
    // A shell completes names with one, and what it has of a line can be taken back with the other.
    const sign = event.key === 'Tab' && field.value ? '\t' : event.key === 'Backspace' && !/[^\x7f]/.test(field.value) ? '\x7f' : '';
    if (!sign || event.shiftKey || event.ctrlKey || event.altKey || event.metaKey) return;
    event.preventDefault();
    field.value += sign;
  });
  document.body.append(field);
  field.focus({ preventScroll: true });
  return field;
}

/** Writes where one writes to the agent, also while something lies over that, and sends nothing. */
export function putAside(text: string): void {
  const box = messageBox();
  const words = text.replaceAll('\x7f', '').replace(/\n+$/, '');
  if (!(box instanceof HTMLTextAreaElement) || !words) return;
  box.setRangeText(words, box.selectionStart, box.selectionEnd, 'end');
  box.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

/** Types a text as if it had been there in time. */
async function type(place: HTMLElement, text: string): Promise<void> {
  // A terminal and a file have their own ways.
  const detail = text.replaceAll('\n', '\r');
  if (!text || !place.dispatchEvent(new CustomEvent('typed', { detail, cancelable: true }))) return;
  if (!place.matches('input, textarea')) {
    putAside(text);
    return goOn();
  }
  for (const [at, line] of text.replaceAll('\x7f', '').split('\n').entries()) {
    if (at > 0) await pressEnter(place);
    document.execCommand('insertText', false, line);
  }
}

async function pressEnter(place: HTMLElement): Promise<void> {
  await tick(); // until the page has taken in what stands before it
  const key = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
  if (!place.dispatchEvent(key)) return;
  const form = place instanceof HTMLInputElement && place.form;
  if (!form) document.execCommand('insertText', false, '\n');
  else if (!form.querySelector('button:not([type=button]):disabled')) form.requestSubmit();
}

/**
 * Takes the keyboard to what is only just being loaded, together with what is typed, pasted or composed until then.
 * Returns how to give up, which also happens after a while, and when the person goes elsewhere: then the words stand in
 * the message box.
 */
export function focusWhenThere(find: Find): () => void {
  giveUp();
  const before = document.activeElement as HTMLElement | null;
  const over = new AbortController();
  const { signal } = over;
  let typedAt = -pause;
  let isComposing = false;

  /** Rows of lists are there before they are seen. The message box gets its words also while something lies over it. */
  const isThere = (place?: HTMLElement | null): place is HTMLElement =>
    !!place && !place.closest('[inert]') && (place === messageBox() || place.checkVisibility({ visibilityProperty: true }));
  const take = (place: HTMLElement) => {
    place.scrollIntoView({ block: 'nearest' });
    giveKeys(place);
  };
  const first = find();
  if (isThere(first)) {
    take(first);
    return () => {};
  }

  const own = isTouched ? null : (keeper = openKeeper());
  const end = (text = own?.value ?? '') => {
    if (signal.aborted) return;
    over.abort();
    observer.disconnect();
    clearTimeout(wait);
    // The rest of the words is for no file that was left for something else.
    if (isAwaited()) giveKeys(before?.isConnected && !before.matches('[data-text]') ? before : messageBox());
    own?.remove();
    putAside(text);
  };
  /** The Enter that ends a line would send it from the message box: whoever is in the middle of one ends it first. */
  const fail = () => {
    if (signal.aborted) return;
    clearTimeout(wait);
    const rest = typedAt + pause - performance.now();
    if (rest > 0 && isAwaited()) wait = setTimeout(fail, rest);
    else end();
  };
  const look = () => {
    const found = find();
    if (isComposing || !isThere(found)) return;
    take(found);
    // What came in its place only tells why.
    if (isAwaited()) return fail();
    const text = own?.value ?? '';
    end('');
    void type(found, text);
  };
  /** Another window may have come before this one. Otherwise somebody has gone elsewhere, or the place takes the keyboard itself. */
  const left = () => {
    if (signal.aborted || isAwaited()) return;
    if (find()?.contains(document.activeElement)) look();
    end();
  };

  const observer = new MutationObserver(look);
  let wait = setTimeout(fail, patience);
  giveUp = end;
  for (const name of ['pointerdown', 'popstate']) addEventListener(name, () => end(), { capture: true, signal });
  own?.addEventListener('blur', () => queueMicrotask(left), { signal });
  own?.addEventListener('keydown', () => (typedAt = performance.now()), { signal });
  own?.addEventListener('compositionstart', () => (isComposing = true), { signal });
  own?.addEventListener('compositionend', () => ((isComposing = false), look()), { signal });
  const attributeFilter = ['disabled', 'inert', 'style', 'data-first', 'data-text', 'aria-busy'];
  observer.observe(document.body, { childList: true, subtree: true, attributes: true, attributeFilter });
  return fail;
}

/** The same for what some work brings. Where that fails, nothing comes. */
export async function focusAfter<Answer>(work: Promise<Answer>, find: Find): Promise<Answer> {
  const stop = focusWhenThere(find);
  try {
    return await work;
  } catch (failure) {
    stop();
    throw failure;
  }
}

/** For a form that unfolds below a button, which may stand at the window's edge: whoever opens it goes on there. */
export function showWhole(form: HTMLElement): void {
  form.scrollIntoView({ block: 'nearest' });
  // Nobody has pressed anything where it comes with its page, which may lead elsewhere.
  if (isTouched || document.activeElement === document.body) return;
  form.querySelector<HTMLElement>('input, select, textarea')?.focus({ preventScroll: true });
}

/**
 * What somebody types behind an answer is no part of it: the field or button that has given it lets go of the keyboard.
 * When it is refused it has it again, unless they have written on elsewhere.
 */
export async function letGo<Answer>(work: Promise<Answer>): Promise<Answer> {
  if (isAwaited()) return work;
  const place = document.activeElement as HTMLElement | null;
  // A second Enter mustn't send what stands half-written.
  const findEmpty = () => document.querySelector<HTMLElement>('#message:placeholder-shown');
  place?.blur();
  giveKeys(findEmpty());
  // A letter is on its way before it stands there.
  let hasWritten = false;
  addEventListener('keydown', () => (hasWritten = true), { capture: true, once: true });
  try {
    return await work;
  } catch (failure) {
    // Until the page has been told, it may be switched off.
    setTimeout(() => hasWritten || void catchFocus(() => place));
    throw failure;
  } finally {
    const empty = findEmpty();
    if (!hasWritten && document.activeElement === empty) empty?.blur();
  }
}

/** What was chosen by mouse is chosen: who types means the next message. */
export const goOn = () => giveKeys(messageBox());

/** Somebody is in a text: in a field, a file or a terminal. One that has just been hidden keeps the focus for a moment. */
export const isTyping = () => document.activeElement?.matches(takesText) === true && document.activeElement.checkVisibility();

/** The message box is where most people go on. */
export const messageBox = () => document.getElementById('message');
