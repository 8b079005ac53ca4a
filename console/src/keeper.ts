// What somebody writes for a place that isn't there yet. It is a text and no more: nothing in it is sent by itself.
import { t } from './stores/preferences.svelte';

/** Milliseconds after the last key in which somebody is still in the middle of a line. */
const pause = 1000;

/** A field, as only there characters are composed and texts pasted. It shows when it takes longer. */
export class Keeper {
  /** Letters and Enter alone mean the same to a shell. */
  isMerelyTyped = true;
  /** Only a message takes them. The desktop window gives none along with what is pasted, and finds them itself. */
  pictures: DataTransfer | undefined;
  isComposing = false;
  readonly field = document.createElement('textarea');
  private readonly frame = document.createElement('div');
  private usedAt = -pause;
  private lastKey = '';

  /** `changed` is called when somebody has composed a character, and `left` when the keyboard is elsewhere. */
  constructor(changed: () => void, left: () => void) {
    this.frame.className = 'keeper quiet';
    this.frame.role = 'status';
    this.frame.append(t('moment'), this.field);
    this.field.ariaLabel = t('moment');
    this.field.placeholder = ' '; // tells the styles whether it is empty
    this.field.onkeydown = (event) => this.press(event);
    this.field.onbeforeinput = ({ inputType, data }) => {
      // Some keyboards have a clipboard, and put in several lines at once.
      if (inputType.startsWith('insertFrom') || /\p{Cc}/u.test(data ?? '')) this.isMerelyTyped = false;
    };
    this.field.onpaste = ({ clipboardData }) => this.paste(clipboardData);
    this.field.addEventListener('compositionstart', () => (this.isComposing = true));
    this.field.addEventListener('compositionend', () => {
      this.isComposing = false;
      changed();
    });
    this.field.onblur = () => queueMicrotask(left);
    document.body.append(this.frame);
    this.field.focus({ preventScroll: true });
  }

  get hasKeys(): boolean {
    return document.activeElement === this.field;
  }
  /** How long to wait until nobody is in the middle of a line, in milliseconds. */
  get rest(): number {
    return this.isComposing ? pause : Math.max(this.usedAt + pause - performance.now(), 0);
  }
  /** What comes next is for a spot within this text, or in one that isn't there yet: nobody could tell later which. */
  get isAiming(): boolean {
    const { value, selectionEnd } = this.field;
    return this.rest > 0 && (selectionEnd < value.length || /^(Arrow|Home|End|Page)/.test(this.lastKey));
  }

  private press(event: KeyboardEvent): void {
    const { key, ctrlKey, repeat } = event;
    const { value, selectionStart: at, selectionEnd } = this.field;
    this.usedAt = performance.now();
    this.lastKey = key;
    // Both take back the line that one is in, as in a shell.
    const isTakenBack = ctrlKey && /^[cu]$/.test(key) && at === selectionEnd;
    if (isTakenBack) this.field.setRangeText('', value.slice(0, at).search(/.*$/), at + value.slice(at).search(/$/m));
    else if (ctrlKey ? key !== 'Control' : /^(Tab|Arrow|Home|End|Page|Delete)/.test(key)) this.isMerelyTyped = false;
    // A Tab would take the rest of a line elsewhere. What is held has opened what comes.
    if (isTakenBack || (value ? key === 'Tab' : repeat)) event.preventDefault();
  }

  private paste(pasted: DataTransfer | null): void {
    // Office programs copy a picture of the text beside the text.
    if (!pasted || pasted.getData('text/plain')) return;
    this.pictures ??= new DataTransfer();
    for (const file of pasted.files) this.pictures.items.add(file);
  }

  close(): void {
    this.frame.remove();
  }
}
