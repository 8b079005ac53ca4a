// What a person writes to a conversation, until that has it. It goes its way wherever they look meanwhile.
import { api, insist, isUnanswered, TooLarge } from '../api/client';
import type { AgentState, Message, SessionContext } from '../api/types';
import { Draft, type Image, type Prompt } from './draft.svelte';
import { keep, t } from './preferences.svelte';
import { sessions } from './sessions.svelte';
import { blocksOf, textOf, type Entry } from './transcript.svelte';

const ownTexts = {
  tooLarge: [
    "This doesn't get through. What stands before corvid may refuse anything this large, such as pictures.",
    '无法送达。corvid 前面的服务器可能拒绝这么大的内容，例如图片。',
    '無法送達。corvid 前面的伺服器可能拒絕這麼大的內容，例如圖片。',
  ],
} as const;

/** Behind the text the server notes for the model what it did to the pictures. Nobody wrote that. */
const withoutNotes = (text: string) => text.replace(/(\n\[Image (converted|resized|omitted)[^\n]*\])+$/, '');

/** A message as it could be sent again. */
export const promptOf = (message: Message): Prompt => ({
  text: withoutNotes(textOf(message)),
  images: blocksOf(message).flatMap((block) => {
    if (block.type !== 'image') return [];
    const data = block.data ?? block.source?.data;
    const mimeType = block.mimeType ?? block.source?.media_type;
    return data && mimeType ? [{ data, mimeType }] : [];
  }),
});

/** The texts that an agent at work reads next, and those that it reads when it is done. */
export interface Queue {
  steering: string[];
  followUp: string[];
  /** Of messages that are taken back, where the agent tells them. */
  images?: Image[];
}
const noQueue: Queue = { steering: [], followUp: [] };
const textsOf = ({ steering, followUp }: Queue) => [...steering, ...followUp];

export interface Sent extends Prompt {
  /** What the conversation had by then: none of that can be the message. */
  known: readonly Entry[];
  /** Those in the same words that were on their way before it. */
  twins: readonly Partial<Sent>[];
  /** The entry that it follows, when that isn't the newest one. */
  place: string | null;
  /** When the server took it. Until then it goes out again by itself when the line breaks. */
  takenAt: number | null;
  /** It stands where one writes again. */
  isBack?: boolean;
}

const isFrom = (text: string, prompt: Prompt) => withoutNotes(text) === prompt.text;

/** How many twins come before it wherever messages arrive. */
const countBefore = ({ twins }: Sent) => twins.filter(({ takenAt, isBack }) => takenAt && !isBack).length;

/** How many messages could be it: they stand behind all that was known by then, as far back as that went. */
function countArrivals(entries: readonly Stored[], sent: Sent): number {
  const isKnown = ({ id }: Stored) => id !== null && sent.known.some((entry) => entry.id === id);
  const later = entries.slice(entries.findLastIndex(isKnown) + 1);
  return ownOf(later).filter(({ message }) => isFrom(textOf(message), sent)).length;
}

const isAmong = (entries: readonly Stored[], sent: Sent) => countArrivals(entries, sent) > countBefore(sent);

/** On its way when the page was left, and the newest message of one's own by then. */
interface Left {
  texts: readonly string[];
  after: string | null;
}
const nothingLeft: Left = { texts: [], after: null };
type Stored = Pick<Entry, 'id' | 'message'>;
const storedIn = ({ messages, entryIds }: SessionContext): Stored[] =>
  messages.map((message, index) => ({ message, id: entryIds[index] ?? null }));
const ownOf = (entries: readonly Stored[]) => entries.filter(({ id, message }) => id && message.role === 'user');

export type Behavior = 'steer' | 'followUp';

/** What a message takes along from where it was written. */
export interface Way {
  behavior?: Behavior;
  /** All that was said before. */
  known?: readonly Entry[];
  place?: string | null;
  /** Told when it has gone back to its place: a branch begins there. */
  forked?: () => void;
}

export class Outbox extends Draft {
  /** Sent, but not yet seen in the conversation. */
  sending = $state.raw<readonly Sent[]>([]);
  /** Read by nobody yet. */
  queue = $state.raw(noQueue);
  /**
   * The entry that the next message follows, when it isn't the newest one: the person went back, or looks at
   * another branch. Empty for the very beginning.
   */
  place = $state<string | null>(null);
  /** As it was sent: the queue tells only texts. */
  private waiting = $state.raw<readonly Sent[]>([]);
  private left: Left;
  private line: Promise<unknown> = Promise.resolve();
  /** Settled when it is known what a server that died has forgotten. */
  private checked: Promise<unknown> = Promise.resolve();
  /** The newest one in it, until it has arrived. */
  last: Sent | null = null;

  constructor(private readonly session: string) {
    super(session);
    this.left = this.readLeft();
  }

  private readLeft(): Left {
    return (JSON.parse(localStorage.getItem(`${this.key}:sent`) ?? 'null') as Left | null) ?? nothingLeft;
  }

  override reopen(): void {
    // What is on its way from another tab isn't written here.
    if (this.sent.length === 0) this.left = this.readLeft();
    super.reopen();
  }

  protected override store(): void {
    super.store();
    const [first] = this.sent as readonly Sent[];
    const after = ownOf(first?.known ?? []).at(-1)?.id ?? null;
    // What is sent now goes out when it is known what became of those.
    const isKnown = this.left.texts.length === 0;
    const left = first && isKnown ? { texts: this.sent.map(({ text }) => text), after } : this.left;
    if (left.texts.length > 0) keep(`${this.key}:sent`, JSON.stringify(left));
    else localStorage.removeItem(`${this.key}:sent`);
  }

  /** Of the queue, what people wrote. Reports of sub-agents wait there as well, without a text. */
  get written(): Queue {
    const isWritten = (text: string) => text !== '' || this.waiting.some((sent) => sent.text === '');
    return { steering: this.queue.steering.filter(isWritten), followUp: this.queue.followUp.filter(isWritten) };
  }

  /** What shows nowhere else yet: it is on its way to an agent at work, or behind another one. */
  get next(): readonly Prompt[] {
    return this.sent.filter((prompt) => !this.sending.some((sent) => sent === prompt) && !this.isQueued(prompt));
  }

  private isQueued(prompt: Prompt): boolean {
    return textsOf(this.queue).some((text) => isFrom(text, prompt));
  }

  /** Messages and choices reach the agent in the order in which they were made. */
  inTurn<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
    const answer = this.line.then(ask);
    this.line = answer.catch(() => {});
    return answer;
  }

  /** Throws when the server refuses the message, which is then the sender's to keep. */
  send(prompt: Prompt, { behavior = 'steer', known = [], place = this.place, forked }: Way = {}): Promise<void> {
    // It stays the same object, by which the draft knows it.
    const earlier = new Set<Prompt>([...this.sent, ...this.sending, ...this.waiting]);
    earlier.delete(prompt);
    const twins = [...earlier].filter(({ text }) => text === prompt.text);
    const sent: Sent = Object.assign(prompt, { known, twins, place, takenAt: null });
    const before = this.last;
    this.last = sent;
    return this.inTurn(async () => {
      // What has arrived before the page was left needn't go out again.
      if (this.left.texts.length > 0) await this.findLeft();
      if (!sent.text && sent.images.length === 0) return;
      if (sessions.running.has(this.session)) this.waiting = [...this.waiting, sent];
      else this.sending = [...this.sending, sent];
      let leftPlace: string | null = null;
      try {
        // The one before it may have gone to the same place: then this one follows it.
        if (place !== null && !(before?.takenAt && before.place === place)) {
          await this.deliver(sent, 'navigate_tree', { targetId: place });
          forked?.();
          // Who looks at another branch by now stays there.
          if (this.place === place) [leftPlace, this.place] = [place, null];
        }
        const members = { message: prompt.text, images: prompt.images, streamingBehavior: behavior };
        const taken = await this.deliver<{ disposition?: string }>(sent, 'prompt', members);
        sent.takenAt = Date.now();
        // An extension of the engine did what it says: no run begins, and no message comes of it.
        if (taken?.disposition === 'handled') this.forget(sent);
      } catch (error) {
        this.place ??= leftPlace;
        this.forget(sent);
        throw error;
      } finally {
        if (this.last === sent) this.last = null;
      }
    });
  }

  /** Sends what was written before there was a conversation. Whoever leaves the page meanwhile finds it here. */
  async sendFirst(prompt: Prompt, from: Draft): Promise<void> {
    this.sent = [...this.sent, prompt];
    const answer = this.send(prompt);
    this.store();
    from.handOver(prompt);
    await answer.finally(() => this.settle(prompt));
  }

  /** A line that breaks must neither lose a message nor bring it twice. */
  private async deliver<Answer>(sent: Sent, type: string, members: object): Promise<Answer | null> {
    const isSame = (text: string) => isFrom(text, sent);
    const before = textsOf(this.queue).filter(isSame).length;
    for (;;) {
      // Once this one has arrived, it would pass for an earlier one in the same words.
      await this.findForgotten([...this.sending, ...this.waiting].filter((other) => sent.twins.includes(other)));
      let failure: unknown;
      try {
        return await api.command<Answer>(this.session, { type, ...members });
      } catch (error) {
        if (!isUnanswered(error)) throw error;
        failure = error;
      }
      // The server doesn't know any more what it has done. Only now words tell: somebody may have said the same before.
      if (type !== 'prompt') continue;
      const { queuedMessages } = await this.askState();
      const waiting = textsOf(queuedMessages).filter(isSame).length;
      if (waiting + (await this.countStored(sent)) > Math.max(before, countBefore(sent))) return null;
      if (failure instanceof TooLarge) throw new Error(t(ownTexts.tooLarge));
    }
  }

  private askState(): Promise<AgentState> {
    return insist(() => api.command<AgentState>(this.session, { type: 'get_state' }));
  }

  /** How many of the newest entries could be it. */
  private async countStored(sent: Sent): Promise<number> {
    const page = await insist(() => api.context(this.session, { tail: 1000 })).catch(() => null);
    return page ? countArrivals(storedIn(page), sent) : 0;
  }

  private forget(sent: Sent): void {
    this.sending = this.sending.filter((other) => other !== sent);
    this.waiting = this.waiting.filter((other) => other !== sent);
  }

  /** It has arrived, or comes back. */
  private end(sent: Sent): void {
    this.forget(sent);
    this.settle(sent);
  }

  /** Somebody looks at the conversation again, which has what was taken meanwhile and no longer waits. */
  catchUp(): void {
    const taken = [...this.sending, ...this.waiting].filter((sent) => sent.takenAt && !this.isQueued(sent));
    for (const sent of taken) this.end(sent);
    void this.findForgotten(taken);
  }

  /** A server that has started anew since has only what was written down. The rest comes back. */
  private findForgotten(taken: readonly Sent[]): Promise<unknown> {
    if (taken.length > 0) this.checked = this.checked.then(() => this.bringBack(taken)).catch(() => {});
    return this.checked;
  }

  private async bringBack(taken: readonly Sent[]): Promise<void> {
    const { uptimeMs } = await insist(api.isThere);
    const startedAt = Date.now() - uptimeMs;
    for (const sent of taken)
      if (Number(sent.takenAt) < startedAt && (await this.countStored(sent)) <= countBefore(sent)) this.giveBack(sent);
  }

  /** The conversation has a message now. Says whether it came from here. */
  arrive(text: string): boolean {
    const sent = [...this.sending, ...this.waiting].find((sent) => isFrom(text, sent));
    if (sent) this.end(sent);
    this.strike([text]);
    return sent !== undefined;
  }

  /** Looks for what has arrived while nobody told. */
  look(entries: readonly Entry[]): void {
    for (const sent of [...this.sending, ...this.waiting]) if (isAmong(entries, sent)) this.end(sent);
    if (this.left.texts.length > 0) this.strike(this.textsSince(entries));
  }

  private textsSince(entries: readonly Stored[]): string[] {
    const own = ownOf(entries);
    const since = own.slice(own.findIndex(({ id }) => id === this.left.after) + 1);
    return since.map(({ message }) => textOf(message));
  }

  /** Whoever sends before the page could tell: now it must be known. */
  private async findLeft(): Promise<void> {
    const { queuedMessages } = await this.askState();
    const page = await insist(() => api.context(this.session));
    this.strike([...this.textsSince(storedIn(page)), ...textsOf(queuedMessages)]);
    this.left = nothingLeft;
    this.store();
  }

  /** What came back with the page may have arrived all the same. */
  private strike(arrived: readonly string[]): void {
    for (const text of this.left.texts) {
      if (!arrived.some((other) => withoutNotes(other) === text)) return;
      this.left = { ...this.left, texts: this.left.texts.slice(1) };
      const holder = [...this.sent, this].find((one) => one.text.startsWith(text));
      if (holder) holder.text = holder.text.slice(text.length).trimStart();
    }
  }

  /** The run that should have taken them has failed. */
  refuse(): void {
    for (const sent of this.sending) this.giveBack(sent);
  }

  /** Several may find out at once that it is lost. */
  private giveBack(sent: Sent): void {
    this.end(sent);
    if (!sent.isBack) this.putBack(sent);
    sent.isBack = true;
  }

  /** Takes a queue that was asked for, and returns what has left it. `known` is what the conversation had by then. */
  update(queue: Queue, known: readonly Entry[] = []): Sent[] {
    const before = textsOf(this.queue);
    this.queue = queue;
    // Some went out before the page knew that the agent works.
    this.waiting = [...this.sending.filter((sent) => this.isQueued(sent)), ...this.waiting];
    this.sending = this.sending.filter((sent) => !this.isQueued(sent));
    this.strike(textsOf(queue));
    return before.filter((text) => !textsOf(queue).includes(text)).map((text) => this.asSent(text, known));
  }

  /** What has left the queue while the connection was broken is in the conversation by now, or comes back. */
  findLost(gone: readonly Sent[], entries: readonly Entry[]): void {
    for (const sent of gone) if (sent.takenAt && !isAmong(entries, sent)) this.giveBack(sent);
  }

  /** What the server has cleared from the queue, or an engine has forgotten, which it does when it stops. */
  takeBack({ steering = [], followUp = [], images }: Partial<Queue>): void {
    const taken = [...steering, ...followUp].map((text) => this.asSent(text));
    if (taken.length === 0) return;
    for (const sent of taken) this.end(sent);
    // Engines may not tell that it changed. What has been sent since stays.
    this.queue = {
      steering: this.queue.steering.filter((text) => !steering.includes(text)),
      followUp: this.queue.followUp.filter((text) => !followUp.includes(text)),
    };
    this.putBack({
      text: taken.map(({ text }) => text).join('\n\n'),
      images: images ?? taken.flatMap((sent) => sent.images),
    });
  }

  private asSent(text: string, known: readonly Entry[] = []): Sent {
    // One that went out before the page knew that the agent works isn't among those that wait.
    const own = [...this.waiting, ...this.sending].find((sent) => isFrom(text, sent));
    return own ?? { text: withoutNotes(text), images: [], known, twins: [], place: null, takenAt: Date.now() };
  }
}

const outboxes = new Map<string, Outbox>();

export function outboxOf(session: string): Outbox {
  let outbox = outboxes.get(session);
  if (!outbox) outboxes.set(session, (outbox = new Outbox(session)));
  return outbox;
}
