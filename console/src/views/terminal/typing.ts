// What somebody types reaches the shell whole, once and in order, however often the line breaks on its way.
import { newId } from '../../api/client';
import { stream, type Speaker } from '../../api/stream';
import { keep } from '../../stores/preferences.svelte';

/** The server takes 65,536 bytes at once, and a letter has up to four. */
const longest = 16_000;
const pieces = new RegExp(`[^]{1,${String(longest)}}`, 'gu');
/** So many letters are on their way at once: others use the line, too. */
const mostUnderWay = 64_000;
/** More doesn't wait for a program that doesn't read. */
const mostWaiting = 16 << 20;
/** Milliseconds until what the server had no room for is sent again: longer each time. */
const pauses = { first: 2000, last: 16_000 };

/** Its pages settle among themselves which of them answers a program. Of several browsers the server hears one. */
const browser = localStorage.getItem('corvid-browser') ?? newId();
keep('corvid-browser', browser);

interface Piece {
  text: string;
  /** To a program. What somebody types brings the terminal the page's size. */
  isAnswer: boolean;
  /** It may have arrived, so it stays as it is. */
  isSent: boolean;
}

class Typing implements Speaker {
  private readonly page = newId();
  /** What the server isn't known to have, the oldest first. */
  private waiting: Piece[] = [];
  private length = 0;
  /** How many it has had before. */
  private taken = 0;
  /** How many of those that wait are on their way. */
  private sent = 0;
  private pause = pauses.first;
  private again: ReturnType<typeof setTimeout> | undefined;
  /** In which the page shows the terminal. */
  size: { cols: number; rows: number } | undefined;

  constructor(private readonly channel: string) {
    stream.speak(channel, this);
  }

  /** False where it is too much. */
  type(text: string, isAnswer: boolean): boolean {
    if (this.length + text.length > mostWaiting) return false;
    // Half of a letter would be refused for good.
    for (const piece of text.replace(/\p{Cs}/gu, '\uFFFD').match(pieces) ?? []) this.add(piece, isAnswer);
    this.send();
    return true;
  }

  tellSize(): void {
    this.add('', false);
    this.send();
  }

  private add(text: string, isAnswer: boolean): void {
    const last = this.waiting.at(-1);
    const fits = last?.isAnswer === isAnswer && !last.isSent && last.text.length + text.length <= longest;
    if (fits) last.text += text;
    else this.waiting.push({ text, isAnswer, isSent: false });
    this.length += text.length;
  }

  private send(): void {
    let underWay = this.waiting.slice(0, this.sent).reduce((sum, { text }) => sum + text.length, 0);
    for (const piece of this.waiting.slice(this.sent)) {
      if (underWay > mostUnderWay) break;
      const { text, isAnswer } = piece;
      const place = { browser, page: this.page, number: this.taken + this.sent };
      const kind = isAnswer ? { isAnswer } : this.size;
      if (!stream.tell(this.channel, { type: 'input', data: text, ...place, ...kind })) break;
      underWay += text.length;
      piece.isSent = true;
      this.sent++;
    }
  }

  private sendAgain(): void {
    this.pause = Math.min(2 * this.pause, pauses.last);
    this.connected();
  }

  connected(): void {
    this.rest();
    this.sent = 0;
    this.send();
  }

  private rest(): void {
    clearTimeout(this.again);
    this.again = undefined;
  }

  answered(status: number, body: unknown): void {
    // Without the shell it has nowhere to go.
    const taken = status === 404 ? this.taken + this.waiting.length : (body as { taken: number }).taken;
    const news = taken - this.taken;
    if (news > 0) {
      this.length -= this.waiting.splice(0, news).reduce((sum, { text }) => sum + text.length, 0);
      this.taken = taken;
      this.sent = Math.max(this.sent - news, 0);
      this.pause = pauses.first;
      this.rest();
      this.send();
    }
    // The program leaves no room for it.
    if (status === 503) this.again ??= setTimeout(() => this.sendAgain(), this.pause);
  }
}

const all = new Map<string, Typing>();

/** It outlives the view: who has typed and gone elsewhere has typed. */
export function typingIn(channel: string): Typing {
  let typing = all.get(channel);
  if (!typing) all.set(channel, (typing = new Typing(channel)));
  return typing;
}
