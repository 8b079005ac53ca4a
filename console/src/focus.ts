// Who has the keyboard: what somebody types goes to what they have just opened, and otherwise to the message box.
import { tick } from 'svelte';
import { Keeper } from './keeper';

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

/** What opens in a pane for that file: its text, or what shows it otherwise. */
export function textIn(pane: 'files' | 'changes', file: string): Find {
  const place = `[data-pane=${pane}] [data-file="${CSS.escape(file)}"]`;
  return () =>
    document.querySelector<HTMLElement>(`${place} [data-text]`) ??
    document.querySelector<HTMLElement>(`${place} > :is(.place, .pictures, video, audio, iframe, p[role])`);
}

/** Takes what somebody wrote before the place was there, or leaves it to the message box. */
type Taker = (text: string, isMerelyTyped: boolean) => boolean;
/** Terminals and files have ways of their own. */
export const takers = new WeakMap<HTMLElement, Taker>();

/** Milliseconds that a busy machine and a slow line may take together. */
const patience = 30_000;

let keeper: Keeper | null = null;
/** Somebody types for what isn't there yet. */
export const isAwaited = () => keeper?.hasKeys ?? false;
/** Only the newest wish counts: two views may open at once. */
let giveUp = () => {};
/** Somebody does something else: what they have typed stands in the message box. */
export const stopWaiting = () => giveUp();

/** An Enter before or behind it was for something else. */
const trimmed = (text: string) => text.replace(/^\n+|\n+$/g, '');

/** Writes where one writes to the agent, also while something lies over that, and sends nothing. */
export function putAside(text: string): void {
  const box = messageBox();
  const words = trimmed(text);
  if (!(box instanceof HTMLTextAreaElement) || !words) return;
  box.setRangeText(words, box.selectionStart, box.selectionEnd, 'end');
  box.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

/** Written for the message box, and left before that was there. */
let early = '';
export function takeEarly(): void {
  putAside(early);
  early = '';
}

/** What was for another place doesn't run into the last word there. */
function apart(text: string): string {
  const box = messageBox();
  const isInWord = box instanceof HTMLTextAreaElement && /\S$/.test(box.value.slice(0, box.selectionStart));
  const words = trimmed(text);
  return isInWord && /^\S/.test(words) ? ` ${words}` : words;
}

/** Gives a text to its place, as if somebody had pasted it there. False where that has no use for it. */
function hand({ field, isMerelyTyped }: Keeper, place: HTMLElement): boolean {
  const take = takers.get(place);
  if (take) return take(field.value, isMerelyTyped);
  if (!place.matches('input, textarea')) return false;
  giveKeys(place);
  return document.activeElement === place && document.execCommand('insertText', false, trimmed(field.value));
}

/**
 * Takes the keyboard to what is only just being loaded, together with what is written until then. Returns how to give
 * up, which also happens after a while, and when the person goes elsewhere: then the words stand in the message box.
 */
export function focusWhenThere(find: Find): () => void {
  giveUp();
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

  const before = document.activeElement as HTMLElement | null;
  const over = new AbortController();
  const { signal } = over;
  const end = () => {
    if (signal.aborted) return;
    const text = own?.field.value ?? '';
    over.abort();
    observer.disconnect();
    clearTimeout(wait);
    // The rest of the words goes where the first are, and into no file that was left for something else.
    if (own?.hasKeys) giveKeys(text || !before?.isConnected || before.matches('[data-text]') ? messageBox() : before);
    own?.close();
    if (find === messageBox && !messageBox()) early += text;
    else putAside(apart(text));
    if (own?.pictures) messageBox()?.dispatchEvent(new ClipboardEvent('paste', { clipboardData: own.pictures }));
  };
  /** The Enter that ends a line would send it from the message box: whoever is in the middle of one ends it first. */
  const finish = () => {
    if (signal.aborted) return;
    clearTimeout(wait);
    if (!own?.hasKeys || own.rest === 0) return end();
    wait = setTimeout(() => {
      look();
      finish();
    }, own.rest);
  };
  const look = () => {
    const place = find();
    if (own?.isComposing || !isThere(place)) return;
    if (own?.isAiming) return finish();
    if (own?.field.value) {
      if (!hand(own, place)) return finish();
      own.field.value = '';
    }
    take(place);
    finish();
  };
  /** Another window may have come before this one. Otherwise somebody has gone elsewhere, or the place takes the keyboard itself. */
  const left = () => {
    if (signal.aborted || own?.hasKeys) return;
    if (find()?.contains(document.activeElement)) look();
    end();
  };

  const own = isTouched ? null : (keeper = new Keeper(look, left));
  const observer = new MutationObserver(look);
  let wait = setTimeout(finish, patience);
  giveUp = end;
  for (const name of ['pointerdown', 'popstate', 'pagehide']) addEventListener(name, end, { capture: true, signal });
  const attributeFilter = ['disabled', 'inert', 'style', 'data-first', 'data-text', 'aria-busy'];
  observer.observe(document.body, { childList: true, subtree: true, attributes: true, attributeFilter });
  return finish;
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
  // A letter is on its way before it stands there. Arrows and Enter are for what has the keyboard next: here they would
  // bring an old message back, and send it.
  let hasWritten = false;
  const hear = (event: KeyboardEvent) => {
    hasWritten ||= !/^(Arrow|Enter)/.test(event.key) || event.target !== findEmpty();
    if (hasWritten) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('keydown', hear, { capture: true });
  try {
    return await work;
  } catch (failure) {
    // Until the page has been told, it may be switched off.
    setTimeout(() => hasWritten || void catchFocus(() => place));
    throw failure;
  } finally {
    removeEventListener('keydown', hear, { capture: true });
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
