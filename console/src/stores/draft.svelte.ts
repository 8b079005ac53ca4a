// What somebody writes, until it is taken. It outlives the boxes that show it, and what is typed survives a reload.
import { words } from '../api/client';
import { keep, t } from './preferences.svelte';

const ownTexts = {
  noImage: [
    "{0} isn't a PNG, JPEG, GIF or WebP image.",
    '{0} 不是 PNG、JPEG、GIF 或 WebP 图片。',
    '{0} 不是 PNG、JPEG、GIF 或 WebP 圖片。',
  ],
} as const;

export interface Image {
  data: string;
  mimeType: string;
}

export interface Prompt {
  text: string;
  images: readonly Image[];
}

export const nothing: Prompt = { text: '', images: [] };
const joined = (texts: readonly string[]) => texts.filter(Boolean).join('\n\n');

/** What was sent last, the newest first. */
let history: readonly string[] = [];

/** All tabs share it. */
function readHistory(): void {
  const stored = JSON.parse(localStorage.getItem('corvid-history') ?? '[]') as string[];
  history = [...new Set([...stored.filter((text) => !history.includes(text)), ...history])];
}

function remember(text: string): void {
  readHistory();
  if (text) history = [text, ...history.filter((other) => other !== text)];
  // Long ones would leave no room for drafts.
  keep('corvid-history', JSON.stringify(history.slice(0, 50).filter((text) => text.length < 10_000)));
}

export class Draft {
  /** Why the last one wasn't taken. */
  error = $state('');
  /** On their way, the oldest first. The browser keeps only texts: pictures are there for as long as the page is. */
  sent = $state.raw<readonly Prompt[]>([]);
  /** Of those, the ones that come back in another place. */
  private readonly handedOver = new WeakSet<Prompt>();
  private content = $state.raw(nothing);
  private returned = '';
  private recalled = '';
  /** Where the browser keeps it. */
  protected readonly key: string;
  /** As this tab knows it: others may have written or sent it since. */
  private kept: string | null;

  /** `start` is what to begin with when nothing is kept under that name. */
  constructor(name: string, start = nothing) {
    this.key = `corvid-draft:${name}`;
    this.kept = localStorage.getItem(this.key);
    this.content = { ...start, text: this.kept ?? start.text };
  }

  /** Whoever comes back to it goes on with what was written last, in whichever tab. */
  reopen(): void {
    const kept = localStorage.getItem(this.key);
    if (kept === this.kept || this.sent.length > 0) return;
    // Another tab may have sent something else from there: what nobody has sent stays.
    readHistory();
    if (kept !== null || history.includes(this.text.trim())) this.text = kept ?? '';
    else this.store();
  }

  get text(): string {
    return this.content.text;
  }
  set text(text: string) {
    this.content = { ...this.content, text };
    this.store();
  }
  get images(): readonly Image[] {
    return this.content.images;
  }
  /** Somebody has written in it, or did before. */
  get isTouched(): boolean {
    return this.kept !== null;
  }
  get isEmpty(): boolean {
    return !this.text.trim() && this.images.length === 0;
  }

  attach(files: Iterable<File>): void {
    this.error = '';
    for (const file of files) {
      if (!/^image\/(png|jpeg|gif|webp)$/.test(file.type)) {
        this.error = t(ownTexts.noImage, file.name);
        continue;
      }
      const reader = new FileReader();
      reader.onload = () => {
        const data = String(reader.result);
        const image = { data: data.slice(data.indexOf(',') + 1), mimeType: file.type };
        this.content = { ...this.content, images: [...this.images, image] };
      };
      reader.readAsDataURL(file);
    }
  }

  detach(image: Image): void {
    this.content = { ...this.content, images: this.images.filter((other) => other !== image) };
  }

  /** Goes from one of the messages that were sent to the next, unless something else is typed. */
  recall(step: 1 | -1): boolean {
    readHistory();
    const next = (this.text ? history.indexOf(this.text) : -1) + step;
    if ((this.text && this.text !== this.recalled) || next < -1 || next >= history.length) return false;
    this.text = this.recalled = history[next] ?? '';
    return true;
  }

  /** What nobody has taken yet comes back with the page. */
  protected store(): void {
    const kept = this.sent.filter((prompt) => !this.handedOver.has(prompt));
    const unsent = joined([...kept.map(({ text }) => text), this.text]);
    if (unsent) keep(this.key, unsent);
    else localStorage.removeItem(this.key);
    this.kept = localStorage.getItem(this.key);
  }

  /** From now on somebody else keeps what is on its way, unless it is refused. */
  handOver(prompt: Prompt): void {
    this.handedOver.add(prompt);
    this.store();
  }

  /** Empties it. */
  take(): Prompt {
    const taken = this.content;
    this.content = nothing;
    this.store();
    return taken;
  }

  /** Goes on with what was begun elsewhere. */
  append({ text, images }: Prompt): void {
    this.content = { text: joined([this.text, text]), images: [...this.images, ...images] };
    this.store();
  }

  /** Stands before what was typed since, and behind what has come back before it. */
  putBack({ text, images }: Prompt): void {
    if (!this.text.startsWith(this.returned)) this.returned = '';
    const since = this.text.slice(this.returned.length).trimStart();
    this.returned = joined([this.returned, text]);
    this.content = { text: joined([this.returned, since]), images: [...images, ...this.images] };
    this.store();
  }

  /** `send` begins at once: it knows what the message is about before it waits for anything. */
  async submit(send: (prompt: Prompt) => Promise<unknown>): Promise<void> {
    const { text, images } = this.take();
    const prompt = { text: text.trim(), images };
    this.error = this.returned = '';
    this.sent = [...this.sent, prompt];
    const answer = send(prompt);
    this.store();
    try {
      await answer;
      this.settle(prompt);
      remember(prompt.text);
    } catch (failure) {
      // A run that failed may have given it back before.
      if (!this.sent.includes(prompt)) return;
      this.settle(prompt);
      this.putBack(prompt);
      this.error = words(failure);
    }
  }

  /** It needs no keeping here any more. */
  protected settle(prompt: Prompt): void {
    this.sent = this.sent.filter((other) => other !== prompt);
    this.store();
  }
}
