// What a person wrote, from the message box until the conversation has it.
import type { Message } from '../api/types';
import { blocksOf, textOf, type Entry } from './transcript.svelte';

export interface Image {
  data: string;
  mimeType: string;
}

export interface Draft {
  text: string;
  images: Image[];
}

/** Behind the text the server notes for the model what it did to the pictures. Nobody wrote that. */
const withoutNotes = (text: string) => text.replace(/(\n\[Image (converted|resized|omitted)[^\n]*\])+$/, '');

/** A message as it could be sent again. */
export const draftOf = (message: Message): Draft => ({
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

export interface Sent extends Draft {
  /** What the conversation had by then: none of that can be the message. */
  known: readonly Entry[];
  /** Until then it goes out again by itself when the line breaks. */
  isAnswered: boolean;
}

const isFrom = (text: string, draft: Draft) => withoutNotes(text) === draft.text;

/** Whether a message of the conversation is the one that was sent. */
export const isArrival = (message: Message, id: string | null, sent: Sent) =>
  message.role === 'user' &&
  id !== null &&
  isFrom(textOf(message), sent) &&
  !sent.known.some((entry) => entry.id === id);

const textsOf = ({ steering, followUp }: Queue) => [...steering, ...followUp];

export class Outbox {
  /** Sent, but not yet seen in the conversation. */
  sending = $state.raw<Sent[]>([]);
  /** Sent, but never taken into the conversation: the message box takes it back. */
  returned = $state.raw<Draft[]>([]);
  /** Read by nobody yet. */
  queue = $state.raw<Queue>({ steering: [], followUp: [] });
  /** As it was sent: the queue tells only texts. */
  private waiting = $state.raw<Sent[]>([]);

  /** Of the queue, what people wrote. Reports of sub-agents wait there as well, without a text. */
  get written(): Queue {
    const isWritten = (text: string) => text !== '' || this.waiting.some((draft) => draft.text === '');
    return { steering: this.queue.steering.filter(isWritten), followUp: this.queue.followUp.filter(isWritten) };
  }

  add(draft: Sent, isQueued: boolean): void {
    if (isQueued) this.waiting = [...this.waiting, draft];
    else this.sending = [...this.sending, draft];
  }

  /** It was sent to an agent at work, which hasn't told yet that it waits there. */
  isOnItsWay({ text }: Draft): boolean {
    const isMeant = (draft: Draft) => draft.text === text && !textsOf(this.queue).some((queued) => isFrom(queued, draft));
    return this.waiting.some(isMeant);
  }

  forget(draft: Draft): void {
    this.sending = this.sending.filter((other) => other !== draft);
    this.waiting = this.waiting.filter((other) => other !== draft);
  }

  /** The conversation has a message now. Says whether it came from here. */
  arrive(text: string): boolean {
    const sent = [...this.sending, ...this.waiting].find((draft) => isFrom(text, draft));
    if (sent) this.forget(sent);
    return sent !== undefined;
  }

  /** The run that should have taken it has failed. */
  refuse(): void {
    this.returned = this.sending;
    this.sending = [];
  }

  /** Takes a queue that was asked for, and returns the texts that have left it. */
  update(queue: Queue): string[] {
    const before = textsOf(this.queue);
    this.queue = queue;
    return before.filter((text) => !textsOf(queue).includes(text));
  }

  /**
   * What was sent before the connection broke is in the conversation by now, or comes back to the person. `known` is
   * what there was of it then.
   */
  compare(entries: readonly Entry[], known: readonly Entry[], gone: string[]): void {
    const isMissing = (sent: Sent) => !entries.some(({ message, id }) => isArrival(message, id, sent));
    this.sending = this.sending.filter(isMissing);
    const lost = gone.map((text) => this.asSent(text, known)).filter((sent) => sent.isAnswered && isMissing(sent));
    this.returned = [...this.returned, ...lost];
  }

  /** What the server has cleared from the queue, as one draft. */
  takeBack(queue: Queue): Draft {
    const drafts = textsOf(queue).map((text) => {
      const draft = this.asSent(text);
      this.forget(draft);
      return draft;
    });
    // Engines may not tell that it changed. What has been sent since stays.
    this.queue = {
      steering: this.queue.steering.filter((text) => !queue.steering.includes(text)),
      followUp: this.queue.followUp.filter((text) => !queue.followUp.includes(text)),
    };
    return {
      text: drafts.map(({ text }) => text).join('\n\n'),
      images: queue.images ?? drafts.flatMap(({ images }) => images),
    };
  }

  /** An engine that stops forgets what waited for it: the message box takes that back. */
  giveBack({ steering = [], followUp = [] }: Partial<Queue>): void {
    if (steering.length + followUp.length > 0)
      this.returned = [...this.returned, this.takeBack({ steering, followUp })];
  }

  private asSent(text: string, known: readonly Entry[] = []): Sent {
    const own = this.waiting.find((draft) => isFrom(text, draft));
    return own ?? { text: withoutNotes(text), images: [], known, isAnswered: true };
  }
}
