// The tab's one WebSocket. Channels survive a lost connection: each goes on behind the last event it saw.
import { whenBack } from '../back';
import { api, newId, renewConnections } from './client';
import { reach } from './reach.svelte';

/** How long nothing may come before the server is asked whether it is there, in milliseconds. */
const silence = 10_000;
/** How long it may take at least to answer that, and a new connection to stand. */
const leastPatience = 3000;
/** How many times as long as an answer that may take: encryption needs some to and fro before the first one. */
const patienceInAnswers = 5;
/** The longest time between two tries: who is back goes on within five seconds. */
const longestPause = 2000;

/** What a channel's listener is told besides events. */
export interface Listener<Event> {
  event(event: Event): void;
  /** Events may be missing: read the state again. */
  resync(): void;
  refused(message: string): void;
}

/** Who tells a channel what mustn't get lost. */
export interface Speaker {
  /** A new connection stands. What the one before has brought is known only by its answers. */
  connected(): void;
  answered(status: number, body: unknown): void;
}

/**
 * What a subscription names to go on where it was: the number of an event, how far a terminal's output came, or
 * the version of a file.
 */
export type Resume = 'seq' | 'offset' | 'version';
type Cursor = number | string | null;

interface Subscription {
  id: number;
  listener: Listener<unknown>;
  resume: Resume;
  cursor: Cursor;
  /** The newest event that was left out. Later ones are passed over until the server has sent it. */
  awaited: number | null;
}

interface Positioned {
  offset?: number;
  reset?: boolean;
  type?: string;
  size?: number;
  mtime?: string | null;
}

/** The cursor behind an event; undefined when it doesn't move it. */
const cursorBehind: Record<Resume, (seq: number, data: Positioned) => Cursor | undefined> = {
  seq: (seq) => seq,
  offset: (_, { offset }) => offset,
  version: (_, { type, size, mtime }) =>
    type === 'change' ? (mtime ? `${String(size)}:${mtime}` : 'missing') : undefined,
};

interface Frame {
  op: string;
  id?: number;
  channel?: string;
  seq?: number;
  data?: unknown;
  message?: string;
  reason?: string;
  status?: number;
  body?: unknown;
  /** The last event or position that a gap covers. */
  to?: number;
}

/** By which the server knows what belongs to this page. A copy of the tab is another one. */
const holder = newId();

/** How long the page itself took to answer, which tells something of the line before anything else is asked. */
function firstAnswerTime(): number {
  const [page] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return page ? page.responseStart - page.requestStart : 0;
}

/** `refused`: requests are answered, but none has ever opened the socket. */
export type Link = 'open' | 'lost' | 'refused';

class Stream {
  private socket: WebSocket | null = null;
  private ready = false;
  private readonly channels = new Map<string, Subscription>();
  private nextId = 1;
  private failures = 0;
  private hasOpened = false;
  private patience = Math.max(leastPatience, patienceInAnswers * firstAnswerTime());
  /** How often a connection has fallen silent since one has answered: a single large message may be on its way. */
  private silences = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private pause: ReturnType<typeof setTimeout> | undefined;
  private readonly watchers = new Set<(link: Link) => void>();
  private readonly speakers = new Map<string, Speaker>();

  constructor() {
    const now = () => {
      if (this.retry !== undefined) this.connect();
      else if (this.ready) this.ping();
    };
    addEventListener('online', now);
    whenBack(now);
  }

  /** Returns the function that ends the subscription. */
  subscribe<Event>(channel: string, listener: Listener<Event>, resume: Resume = 'seq'): () => void {
    const subscription: Subscription = {
      id: this.nextId++,
      listener: listener as Listener<unknown>,
      resume,
      cursor: null,
      awaited: null,
    };
    this.channels.set(channel, subscription);
    if (this.ready) this.ask(channel, subscription);
    else if (!this.socket && this.retry === undefined) this.connect();
    return () => {
      if (this.channels.get(channel) !== subscription) return;
      this.channels.delete(channel);
      this.send({ op: 'unsub', id: subscription.id });
    };
  }

  /** Tells something to what a channel comes from. False while the connection is lost. */
  tell(channel: string, payload: object): boolean {
    this.send({ op: 'cmd', channel, payload });
    return this.ready;
  }

  /** Who hears what becomes of that. */
  speak(channel: string, speaker: Speaker): void {
    this.speakers.set(channel, speaker);
  }

  /** Tells how the server is connected, from the first change on. */
  watch(watcher: (link: Link) => void): void {
    this.watchers.add(watcher);
  }

  private connect(): void {
    clearTimeout(this.retry);
    this.retry = undefined;
    const address = new URL('/api/stream?holder=' + holder, location.href);
    address.protocol = address.protocol.replace('http', 'ws');
    const socket = new WebSocket(address);
    this.socket = socket;
    this.lose(this.patience);
    socket.onmessage = (message) => {
      if (this.socket !== socket) return;
      clearTimeout(this.pause);
      this.pause = setTimeout(() => this.ping(), silence);
      this.receive(JSON.parse(message.data as string) as Frame);
    };
    socket.onclose = () => {
      if (this.socket !== socket) return;
      this.leave();
      this.retry = setTimeout(() => this.connect(), Math.min(250 * 2 ** this.failures++, longestPause));
    };
  }

  /** A line may fall silent without ever closing: through a tunnel, or on a phone in a pocket. */
  private ping(): void {
    this.send({ op: 'ping' });
    this.lose(this.patience * 2 ** Math.min(this.silences, 4));
  }

  /** Begins anew, unless something comes until then. */
  private lose(time: number): void {
    clearTimeout(this.pause);
    this.pause = setTimeout(() => {
      const { socket } = this;
      if (this.ready) this.silences++;
      this.leave();
      socket?.close();
      this.failures++;
      this.connect();
    }, time);
  }

  private leave(): void {
    clearTimeout(this.pause);
    this.socket = null;
    if (this.ready || this.failures === 0) this.watchers.forEach((watcher) => watcher('lost'));
    else void this.findOut();
    this.ready = false;
  }

  /** A browser doesn't say why a socket wasn't opened. Whoever has to log in is led there by any request. */
  private async findOut(): Promise<void> {
    // Then that is asked already.
    if (reach.isLost) return;
    const asked = Date.now();
    const isThere = await api.isThere().then(
      () => true,
      () => false,
    );
    if (!isThere) return;
    const needed = patienceInAnswers * (Date.now() - asked);
    const hadTime = needed <= this.patience;
    this.patience = Math.max(leastPatience, needed);
    if (hadTime && !this.hasOpened) this.watchers.forEach((watcher) => watcher('refused'));
  }

  private send(frame: object): void {
    if (this.ready) this.socket?.send(JSON.stringify(frame));
  }

  private ask(channel: string, { id, cursor }: Subscription): void {
    this.send({ op: 'sub', id, channel, brief: true, ...(cursor === null ? {} : { cursor }) });
  }

  private receive(frame: Frame): void {
    if (frame.op === 'ready') {
      this.ready = this.hasOpened = true;
      this.failures = 0;
      this.watchers.forEach((watcher) => watcher('open'));
      // Others that the browser has may have done so, too.
      if (this.silences > 0) void renewConnections(this.patience);
      for (const [channel, subscription] of this.channels) {
        const returns = subscription.cursor !== null;
        subscription.awaited = null;
        this.ask(channel, subscription);
        // A restarted server counts from 1 again, so a number alone doesn't prove that nothing is missing.
        if (returns && subscription.resume === 'seq') subscription.listener.resync();
      }
      this.speakers.forEach((speaker) => speaker.connected());
      return;
    }
    if (frame.op === 'pong') this.silences = 0;
    const channel = frame.channel ?? '';
    if (frame.op === 'cmd_result') this.speakers.get(channel)?.answered(frame.status ?? 0, frame.body);
    const subscription = this.channels.get(channel);
    if (!subscription) return;
    if (frame.op === 'ev') {
      this.pass(subscription, frame.seq ?? 0, frame.data);
    } else if (frame.op === 'gap') {
      this.mend(channel, subscription, frame);
    } else if (frame.op === 'sub_err' && frame.id === subscription.id) {
      subscription.listener.refused(frame.message ?? '');
    }
  }

  private pass(subscription: Subscription, seq: number, data: unknown): void {
    if (subscription.awaited !== null && seq > subscription.awaited) return;
    subscription.awaited = null;
    const { cursor, resume, listener } = subscription;
    // Megabytes may still come from the subscription before, which the first event of this one replaces.
    if (resume === 'offset' && cursor === null && !(data as Positioned | null)?.reset) return;
    const next = cursorBehind[resume](seq, (data ?? {}) as Positioned);
    if (next !== undefined) subscription.cursor = next;
    listener.event(data);
    if (resume === 'seq' && cursor !== null && seq <= Number(cursor)) listener.resync(); // the channel began anew
  }

  /** Events are missing. */
  private mend(channel: string, subscription: Subscription, frame: Frame): void {
    if (frame.reason === 'cursor_too_old') {
      subscription.cursor = subscription.awaited = null;
      this.ask(channel, subscription);
    } else if (subscription.resume === 'offset' && subscription.cursor !== null) {
      // They are still there: ask for them.
      subscription.awaited = frame.to ?? null;
      this.send({ op: 'unsub', id: subscription.id });
      this.ask(channel, subscription);
      return;
    }
    subscription.listener.resync();
  }
}

export const stream = new Stream();
