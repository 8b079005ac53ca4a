// What xterm.js draws, made to fit this page. Loaded with the first terminal.
import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal, type ITheme } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { newId } from '../../api/client';
import { stream } from '../../api/stream';
import { leadsOut } from '../../commands.svelte';
import { takers } from '../../focus';
import { keep, t } from '../../stores/preferences.svelte';
import { neverSeen, sizeOf } from './terminals.svelte';
import { texts } from './texts';
import { typingIn } from './typing';

interface TerminalEvent {
  type: 'output' | 'exit';
  data?: string;
  /** How much there was up to its end, in bytes. */
  offset?: number;
  /** It begins anew, with what the server has kept. */
  reset?: boolean;
  exitCode?: number;
}

interface Handlers {
  /** What the program gets for what somebody types. */
  typed: (text: string) => string;
  title: (text: string) => void;
  ended: (code: number | null) => void;
  /** What was typed is too much at once. */
  refused: () => void;
  copied: (text: string) => void;
  said: () => void;
}

/** Drawing comes after what the program prints. More than this doesn't wait: the server keeps the end of it. */
const mostWaiting = 1 << 20;
/** Milliseconds until we come back for that: longer each time, until somebody types. */
const absences = { first: 300, last: 2400 };
/** Milliseconds of each picture that the terminal may take. In a flood it takes less where pictures come late. */
const [leastTime, mostTime] = [3, 8];
/** Milliseconds in which a shell says its first words, if it has any. */
const silence = 5000;
/** Stands behind what was shown before. */
const endOfReplay = '';
/** Tells this page from others that show the same terminal. */
const page = newId();
/** So many letters are drawn before we look at the time again. */
const piece = 120;

/** The page's policy forbids style elements, which xterm.js makes: their text goes into a sheet instead. */
const stand = 'corvid-style';

const usual = document.createElement.bind(document);
const createElement = (name: string) => usual(name === 'style' ? stand : name);

// Text in 24-bit colours gets its style as an attribute. The policy forbids that, but not to set the same properties.
HTMLSpanElement.prototype.setAttribute = function (name, value) {
  if (name === 'style') this.style.cssText = value;
  else Element.prototype.setAttribute.call(this, name, value);
};

function colors(): ITheme {
  const style = getComputedStyle(document.documentElement);
  const color = (name: string) => style.getPropertyValue(`--${name}`).trim();
  return {
    background: color('ground-side'),
    foreground: color('text'),
    cursor: color('text'),
    cursorAccent: color('ground-side'),
    selectionBackground: color('accent-ground'),
    black: color('terminal-black'),
    red: color('terminal-red'),
    green: color('terminal-green'),
    yellow: color('terminal-yellow'),
    blue: color('terminal-blue'),
    magenta: color('terminal-magenta'),
    cyan: color('terminal-cyan'),
    white: color('terminal-white'),
    brightBlack: color('terminal-bright-black'),
    brightRed: color('terminal-bright-red'),
    brightGreen: color('terminal-bright-green'),
    brightYellow: color('terminal-bright-yellow'),
    brightBlue: color('terminal-bright-blue'),
    brightMagenta: color('terminal-bright-magenta'),
    brightCyan: color('terminal-bright-cyan'),
    brightWhite: color('terminal-bright-white'),
  };
}

/** The page that opens can't reach back into this one. */
function openLink(_: MouseEvent, address: string): void {
  if (/^https?:/.test(address)) window.open(address, '_blank', 'noopener');
}

export class Screen {
  private readonly terminal: Terminal;
  private readonly fit = new FitAddon();
  private readonly sheet = new CSSStyleSheet();
  private readonly observers: (ResizeObserver | MutationObserver)[] = [];
  private readonly channel: string;
  private readonly typing: ReturnType<typeof typingIn>;
  private leave = () => {};
  /** The oldest first, and how many letters they are. */
  private waiting: string[] = [];
  private length = 0;
  private time = mostTime;
  private drawnAt = 0;
  private isDrawing = false;
  private returning: ReturnType<typeof setTimeout> | undefined;
  private absence = absences.first;
  private hasKeys = false;
  /** While somebody does something here: what comes of it brings the terminal the size of this page. */
  private used: ReturnType<typeof setTimeout> | undefined;
  /** Until what was shown before stands there, the page's own size waits. */
  private isReplaying = true;
  /** While xterm.js reads what others answer, or what was answered long ago. */
  private isSilent = false;
  /** With its first words a shell says how it takes what is pasted. */
  private hasSpoken = false;

  constructor(
    private readonly id: string,
    place: HTMLElement,
    private readonly handlers: Handlers,
  ) {
    this.channel = `terminal:${id}`;
    this.typing = typingIn(this.channel);
    Terminal.strings.promptLabel = t(texts.input);
    Terminal.strings.tooMuchOutput = t(texts.tooMuch);
    this.terminal = new Terminal({
      allowProposedApi: true, // for the widths of letters
      fontFamily: getComputedStyle(document.documentElement).getPropertyValue('--font-code'),
      fontSize: 13,
      // A program may call a link what it likes.
      linkHandler: {
        activate: openLink,
        hover: (_, address) => (place.title = address),
        leave: () => (place.title = ''),
      },
      minimumContrastRatio: 4.5,
      scrollback: 5000,
      theme: colors(),
    });
    this.terminal.loadAddon(this.fit);
    this.terminal.loadAddon(new WebLinksAddon(openLink));
    this.terminal.loadAddon(new Unicode11Addon());
    // As programs count them: an emoji is as wide as two letters.
    this.terminal.unicode.activeVersion = '11';
    this.terminal.attachCustomKeyEventHandler((event) => this.isForShell(event));
    // xterm.js does these as often as they say: thirteen letters of a file would keep the page busy for an hour.
    for (const final of 'STLMIZb')
      this.terminal.parser.registerCsiHandler({ final }, ([count]) => Number(count) > 1000);
    this.open(place);
    // With this begins what was shown before. It is read in one go, so nothing that somebody types comes between.
    this.terminal.parser.registerEscHandler({ final: 'c' }, () => {
      this.isSilent ||= this.isReplaying;
      return false;
    });
    this.terminal.onData((data) => {
      if (!this.isSilent) this.send(handlers.typed(data));
    });
    // Mouse reports of the old kind, whose columns behind the 95th are no letters.
    this.terminal.onBinary((data) => {
      if (!/[^\0-\x7f]/.test(data)) this.send(data);
    });
    // A phone may have used it meanwhile. What programs are answered comes without any of these.
    for (const name of ['keydown', 'input', 'pointerdown', 'touchmove', 'wheel'])
      place.addEventListener(name, () => this.use(), { capture: true, passive: true });
    this.terminal.onTitleChange(handlers.title);
    this.terminal.textarea?.addEventListener('focus', () => {
      this.hasKeys = true;
      this.takeSize();
    });
    this.terminal.textarea?.addEventListener('blur', () => (this.hasKeys = false));
    if (this.terminal.textarea) {
      takers.set(this.terminal.textarea, (text, isMerelyTyped) => this.begin(text, isMerelyTyped));
      this.takeDeadKeys(this.terminal.textarea);
    }
    place.addEventListener('paste', (event) => this.takePasted(event), { capture: true });
    place.addEventListener('beforeinput', (event) => this.takeInserted(event), { capture: true });
    addEventListener('pagehide', this.leaveToOthers);
    this.follow();
  }

  private open(place: HTMLElement): void {
    document.createElement = createElement as typeof document.createElement;
    try {
      this.terminal.open(place);
    } finally {
      // The prototype has the usual one.
      Reflect.deleteProperty(document, 'createElement');
    }
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, this.sheet];
    const dress = () => {
      const styles = [...place.querySelectorAll(stand)].map((element) => element.textContent ?? '');
      this.sheet.replaceSync(styles.join('\n'));
    };
    dress();
    const styles = new MutationObserver((changes) => {
      if (changes.some(({ target }) => target.nodeName.toLowerCase() === stand)) dress();
    });
    styles.observe(place, { childList: true, subtree: true });
    const size = new ResizeObserver(() => this.takeSize());
    size.observe(place);
    const theme = new MutationObserver(() => (this.terminal.options.theme = colors()));
    theme.observe(document.documentElement, { attributeFilter: ['data-theme'] });
    this.observers.push(styles, size, theme);
  }

  /** In Firefox the letter that two keys make comes only after they have ended with nothing. */
  private takeDeadKeys(keys: HTMLTextAreaElement): void {
    let isOwed = false;
    keys.addEventListener('compositionend', ({ data }) => (isOwed = data === ''));
    keys.addEventListener('keydown', () => (isOwed = false));
    keys.addEventListener('input', (event) => {
      const { data } = event as InputEvent;
      if (!isOwed || !data) return;
      isOwed = false;
      // xterm.js looks for it here, mostly too early.
      if (keys.value.endsWith(data)) keys.value = keys.value.slice(0, -data.length);
      this.terminal.input(data);
    });
  }

  /** The size follows the page where somebody types. */
  private tellSize(): void {
    const { cols, rows } = this.terminal;
    this.typing.size = { cols, rows };
    this.typing.tellSize();
    keep(sizeOf(this.id), `${cols} ${rows} ${page}`);
  }

  /** The page where somebody was last, if it still shows the terminal. */
  private get pageInUse(): string | undefined {
    return localStorage.getItem(sizeOf(this.id))?.split(' ')[2];
  }
  private readonly leaveToOthers = () => {
    const { cols, rows } = this.terminal;
    if (this.pageInUse === page) keep(sizeOf(this.id), `${cols} ${rows}`);
  };

  /** What was shown was made for that size. The page's own comes when it is drawn. */
  private takeOldSize(): void {
    const last = localStorage.getItem(sizeOf(this.id));
    const [cols = 0, rows = 0] = (last ?? '').split(' ').map(Number);
    if (cols > 0 && rows > 0) this.terminal.resize(cols, rows);
    else this.fit.fit();
    this.isReplaying = last !== neverSeen;
    // Its shell still waits for answers, and nobody has given it another size.
    if (!this.isReplaying) this.tellSize();
  }
  private takeSize(): void {
    if (this.isReplaying) return;
    this.fit.fit();
    const { cols, rows } = this.terminal;
    this.typing.size = { cols, rows };
    if (this.hasKeys) this.tellSize();
  }

  /** All keys are, but for copying what is selected, and those that lead out. */
  private isForShell(event: KeyboardEvent): boolean {
    const isCopy = event.ctrlKey && event.key.toLowerCase() === 'c' && this.terminal.hasSelection();
    // The copying key of other terminals, which browsers don't know as one.
    if (isCopy && event.shiftKey && event.type === 'keydown') {
      event.preventDefault();
      this.handlers.copied(this.terminal.getSelection());
    }
    return !isCopy && !leadsOut(event) && !event.isComposing;
  }

  type(data: string): void {
    this.use();
    this.send(data);
  }

  /** A page may hide signs in what it lets people copy, such as the one that ends what is pasted: the rest would run. */
  private paste(text: string): void {
    this.use();
    this.terminal.paste(text.replace(/(?![\t\n\r])\p{Cc}/gu, ''));
  }
  private takePasted(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.paste(event.clipboardData?.getData('text/plain') ?? '');
  }

  /** Some keyboards have a clipboard, and put in what was copied as if it had been typed. No letter has such signs. */
  private takeInserted(event: InputEvent): void {
    const { inputType, data } = event;
    if (inputType !== 'insertText' || !data || !/\p{Cc}/u.test(data)) return;
    event.preventDefault();
    this.paste(data);
  }

  /** Takes what somebody wrote before it was there. Lines wait for their Enter where the shell knows how. */
  private begin(text: string, isMerelyTyped: boolean): boolean {
    const lines = text.replace(/\n+$/, '');
    if (isMerelyTyped) this.type(text.replaceAll('\n', '\r'));
    else if (lines.includes('\n') && !this.terminal.modes.bracketedPasteMode) return false;
    else this.paste(lines);
    return true;
  }

  private use(): void {
    clearTimeout(this.used);
    // What it sends may wait for a timer of xterm.js, which comes before this one.
    this.used = setTimeout(() => (this.used = undefined), 100);
  }

  private send(data: string): void {
    this.absence = absences.first;
    this.time = mostTime;
    // Whoever types wants to see it.
    if (this.returning) {
      clearTimeout(this.returning);
      this.follow();
    }
    if (!this.typing.type(data, this.used === undefined)) this.handlers.refused();
  }

  private follow(): void {
    this.returning = undefined;
    this.leave = stream.subscribe<TerminalEvent>(
      this.channel,
      {
        event: (event) => this.take(event),
        resync() {},
        refused: () => this.handlers.ended(null),
      },
      'offset',
    );
  }

  private take({ type, data = '', offset = 0, reset, exitCode }: TerminalEvent): void {
    if (type === 'exit') this.handlers.ended(exitCode ?? 0);
    if (type !== 'output') return;
    this.handlers.said();
    this.hasSpoken ||= data !== '';
    let text = data;
    if (reset) {
      // What still waits is older, and in what came now.
      this.forget();
      // What is left of a longer text begins somewhere in a line, perhaps in a colour's code. A letter has up to three
      // bytes, so long ones needn't be counted.
      const isCut = offset > 3 * data.length || offset > new TextEncoder().encode(data).length;
      if (isCut) text = data.slice(data.indexOf('\n') + 1);
      // Empties the screen in its turn: xterm.js may still be at the last piece, perhaps within a code.
      text = `\x18\x1bc${text}`;
      this.takeOldSize();
      setTimeout(() => this.takeKeys(), silence);
    }
    if (reset) this.waiting.push(text, endOfReplay);
    else for (let at = 0; at < text.length; at += piece) this.waiting.push(text.slice(at, at + piece));
    this.length += text.length;
    if (!this.isDrawing) this.draw();
    if (this.length <= mostWaiting || this.returning) return;
    this.leave();
    // A page that nobody sees draws nothing, and doesn't come back.
    this.returning = setTimeout(() => requestAnimationFrame(() => this.returning && this.follow()), this.absence);
    this.absence = Math.min(2 * this.absence, absences.last);
  }

  /** From now on it gets what somebody types for it. */
  private takeKeys(): void {
    if (this.terminal.textarea) this.terminal.textarea.dataset.first = '';
  }

  private forget(): void {
    this.waiting = [];
    this.length = 0;
  }

  /** Piece by piece, for as long as there is time in this picture. */
  private draw(end = 0): void {
    const next = this.waiting.shift();
    this.isDrawing = next !== undefined;
    if (next === undefined) return;
    if (next === endOfReplay) {
      this.isReplaying = false;
      this.takeSize();
    }
    this.length -= next.length;
    // Several pages may show it, and programs want one answer: from where somebody was last.
    this.isSilent = !this.hasKeys && (this.pageInUse ?? page) !== page;
    this.terminal.write(next, () => {
      this.isSilent = false;
      if (this.hasSpoken) this.takeKeys();
      const now = performance.now();
      if (end === 0 || now < end) this.draw(end || now + this.time);
      else if (this.absence > absences.first) requestAnimationFrame((at) => this.drawOn(at));
      else setTimeout(() => this.draw());
    });
  }

  private drawOn(now: number): void {
    const isLate = now - this.drawnAt > 20;
    this.time = isLate ? Math.max(this.time / 2, leastTime) : Math.min(this.time + 0.1, mostTime);
    this.drawnAt = now;
    this.draw();
  }

  close(): void {
    removeEventListener('pagehide', this.leaveToOthers);
    this.leaveToOthers();
    clearTimeout(this.returning);
    this.returning = undefined;
    this.forget();
    this.leave();
    this.observers.forEach((observer) => observer.disconnect());
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== this.sheet);
    this.terminal.dispose();
  }
}
