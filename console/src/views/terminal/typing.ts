// What somebody types reaches the shell whole, once and in order, however often the line breaks on its way.
import { newId } from '../../api/client';
import { stream, type Speaker } from '../../api/stream';

/** The server takes 65,536 bytes at once, and a letter has up to four. */
const longest = 16_000;
const pieces = new RegExp(`[^]{1,${String(longest)}}`, 'gu');
/** So many letters are on their way at once: others use the line, too. */
const mostUnderWay = 64_000;
/** More doesn't wait for a program that doesn't read. */
const mostWaiting = 16 << 20;
/** Milliseconds until what wasn't taken is sent again: longer each time. */
const pauses = { first: 2000, last: 16_000 };

interface Piece {
  text: string;
  /** The terminal gets the page's size with it. */
  isSized: boolean;
}

class Typing implements Speaker {
  private readonly page = newId();
  /** What the server isn't known to have, the oldest first. */
  private waiting: Piece[] = [];
  private length = 0;
  /** How many it has had before. */
  private taken = 0;
  /** How many of those that wait were sent over this connection, and over any: they stay as they are. */
  private sent = 0;
  private tried = 0;
  private pause = pauses.first;
  private again: ReturnType<typeof setTimeout> | undefined;
  /** In which the page shows the terminal. */
  size: { cols: number; rows: number } | undefined;

  constructor(private readonly channel: string) {
    stream.speak(channel, this);
  }

  /** False where it is too much. */
  type(text: string, isSized: boolean): boolean {
    if (this.length + text.length > mostWaiting) return false;
    // Half of a letter would be refused for good.
    for (const piece of text.replace(/\p{Cs}/gu, '\uFFFD').match(pieces) ?? []) this.add(piece, isSized);
    this.send();
    return true;
  }

  tellSize(): void {
    this.add('', true);
    this.send();
  }

  private add(text: string, isSized: boolean): void {
    const last = this.waiting.length > this.tried ? this.waiting.at(-1) : undefined;
    if (last && last.text.length + text.length <= longest) {
      last.text += text;
      last.isSized ||= isSized;
    } else {
      this.waiting.push({ text, isSized });
    }
    this.length += text.length;
  }

  private send(): void {
    let underWay = this.waiting.slice(0, this.sent).reduce((sum, { text }) => sum + text.length, 0);
    for (const { text, isSized } of this.waiting.slice(this.sent)) {
      if (underWay > mostUnderWay) break;
      const place = { page: this.page, number: this.taken + this.sent };
      if (!stream.tell(this.channel, { type: 'input', data: text, ...place, ...(isSized && this.size) })) break;
      underWay += text.length;
      this.tried = Math.max(this.tried, ++this.sent);
    }
    if (this.sent > 0) this.again ??= setTimeout(() => this.sendAgain(), this.pause);
  }

  /** The program may have left no room for it. */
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
    const taken = status === 200 ? (body as { taken: number }).taken : this.taken + this.waiting.length;
    const news = taken - this.taken;
    if (news <= 0) return;
    this.length -= this.waiting.splice(0, news).reduce((sum, { text }) => sum + text.length, 0);
    this.taken = taken;
    this.tried = Math.max(this.tried - news, 0);
    this.sent = Math.max(this.sent - news, 0);
    this.pause = pauses.first;
    this.rest();
    this.send();
  }
}

const all = new Map<string, Typing>();

/** It outlives the view: who has typed and gone elsewhere has typed. */
export function typingIn(channel: string): Typing {
  let typing = all.get(channel);
  if (!typing) all.set(channel, (typing = new Typing(channel)));
  return typing;
}
