// One session: its transcript, its agent, and what is asked of both.
import { api, ApiError, insist, words } from '../api/client';
import { Newest } from '../api/newest';
import { stream } from '../api/stream';
import type { AgentEvent, AgentState, Change, McpStanding, Message, Question, SessionContext } from '../api/types';
import { whenBack } from '../back';
import { Branches, endOf, type Place } from './branches.svelte';
import { nothing, type Draft, type Prompt } from './draft.svelte';
import { GrowingReply } from './growing_reply';
import { outboxOf, promptOf, type Outbox, type Queue, type Sent, type Way } from './outbox.svelte';
import { t } from './preferences.svelte';
import { sessions } from './sessions.svelte';
import { textOf, Transcript, type Entry } from './transcript.svelte';

const ownTexts = {
  waitForEnd: [
    'The agent is working. Stop it first, or wait for its answer.',
    '智能体正在工作。请先停止它，或等待它的回答。',
    '代理程式正在工作。請先停止它，或等待它的回答。',
  ],
  changedElsewhere: [
    'The conversation went on elsewhere, without the message that you were changing. Your words are here now.',
    '对话已在别处继续，不再包含你正在修改的消息。你写的内容现在在这里。',
    '對話已在別處繼續，不再包含你正在修改的訊息。你寫的內容現在在這裡。',
  ],
} as const;

const answerable = ['select', 'confirm', 'input', 'editor', 'custom'];

/** How many turns are read at once while someone scrolls back. */
const usualTail = 200;

/** The topmost entry that was in sight, how far it was scrolled, and how many there are from it on. */
interface Bookmark {
  entry: string;
  offset: number;
  count: number;
}
/** Where somebody has stopped reading, by conversation. What was left at its end has none. */
export const bookmarks = new Map<string, Bookmark>();

export class Conversation {
  readonly transcript = new Transcript();
  readonly branches: Branches;
  readonly outbox: Outbox;
  agent = $state.raw<AgentState | null>(null);
  /** In dollars, for the whole session. */
  cost = $state(0);
  /** Null until the agent has told. */
  private running = $state<boolean | null>(null);
  /** The older part is being summarised, during a run or because somebody asked for it. */
  isSummarising = $state(false);
  /** The external engine can change neither its tools nor what was said: it lacks the extension for that. */
  isLimited = $state(false);
  /** What the agent has said last while somebody was here. */
  said = $state.raw<Message | null>(null);
  error = $state('');
  /** The session belongs to an engine that doesn't answer. */
  needsOtherBackend = $state(false);
  retry = $state.raw<Extract<AgentEvent, { type: 'retry_scheduled' }> | null>(null);
  questions = $state.raw<Question[]>([]);
  /** What the person folded or unfolded: it outlives the elements, which exist only while they are in sight. */
  unfolded = $state<Record<string, boolean>>({});
  /** Messages that are being changed, by the keys of their entries. */
  edits = $state<Record<number, Draft>>({});

  /** When its agent began to look for its servers. */
  equippedAt = $state(Date.now());
  servers = $state.raw<McpStanding>({ connecting: [], failed: [] });

  /** Settled when there is something to read. */
  private readonly opened: Promise<void>;
  /** Until the agent is awake, or doesn't answer. */
  private waking: Promise<void> | null;
  /** The stream tells nothing of it. */
  private isDeaf = false;

  /** The newest message came from another tab. */
  private isFromElsewhere = false;
  /** The agent was at work before the page followed it, and may be done by then. */
  private awaitsAnswer: boolean;
  private readonly newestState = new Newest();
  /** The number of the run that can be stopped, as far as it is known. */
  private run: number | undefined;
  private readonly reply = new GrowingReply();
  /** A part of it is missing, and the stream has been asked for all. */
  private isTorn = false;
  /** What the next frame shows of it. */
  private growing: Message | null = null;
  private frame: number | null = null;
  private readingOlder: Promise<void> | null = null;
  private hasNewBranches = true;
  /** Rises when the person goes to another branch. */
  private moves = 0;
  /** The entry that they look for, until they write or go elsewhere. */
  private wanted: string | null = null;
  /** How often the stream has told of these. */
  private readonly told = { runs: 0, queues: 0 };
  private leave = () => {};
  private hasLeft = false;
  /** An agent that nobody uses is closed after a while, together with what waits for it. */
  private readonly renewal = setInterval(() => void this.renewLease(), 60_000);
  private readonly stopLooking = whenBack(() => {
    void this.renewLease();
    // That the server can't be reached is told for the whole page.
    void this.lookAgain().catch((error: unknown) => void (error instanceof ApiError && (this.error = words(error))));
  });

  constructor(readonly id: string) {
    this.awaitsAnswer = sessions.running.has(id);
    this.branches = new Branches(id);
    this.outbox = outboxOf(id);
    // What there is to read comes first: the agent takes longer to wake.
    this.opened = this.attempt(async () => {
      await this.readNewest(false, Math.max(bookmarks.get(id)?.count ?? 0, 10));
      this.outbox.catchUp();
    });
    this.waking = this.opened
      .then(() => this.join())
      .then(() => this.read())
      .finally(() => (this.waking = null));
  }

  get isRunning(): boolean {
    return this.running ?? sessions.running.has(this.id);
  }
  /** What has no end yet may still run. */
  get isUnsure(): boolean {
    return this.running === null;
  }

  /** The entry that the next message follows, when it isn't the newest one. */
  get place(): string | null {
    return this.outbox.place;
  }
  set place(entry: string | null) {
    this.moves++;
    this.wanted = null;
    this.outbox.place = entry;
  }

  /** Settled when nothing that happens from now on is missed, or when the stream keeps us waiting. */
  private join(): Promise<void> {
    if (this.hasLeft) return Promise.resolve();
    this.isDeaf = false;
    return new Promise((resolve) => {
      let isLate = false;
      const patience = setTimeout(() => {
        isLate = true;
        resolve();
      }, 5000);
      this.leave = stream.subscribe<AgentEvent | readonly Change[]>('agent:' + this.id, {
        event: (event) => {
          clearTimeout(patience);
          resolve();
          this.take(event);
          // What was read before the stream began may have missed something.
          if (isLate) void this.read();
          isLate = false;
        },
        resync: () => {
          // After a restart, what comes may belong to another reply. What was asked for may never come.
          this.reply.begin(null);
          this.isTorn = false;
          void this.read(true);
        },
        refused: (message) => {
          resolve();
          this.running ??= this.isRunning;
          this.isDeaf = true;
          this.error = message;
        },
      });
    });
  }

  close(): void {
    this.hasLeft = true;
    clearInterval(this.renewal);
    this.stopLooking();
    this.leave();
  }

  // Reading.

  /** Reads what is stored; what the stream told meanwhile stays. */
  async read(wasAway = false): Promise<void> {
    // Asking for its state would wake an agent that nobody looks at.
    if (this.hasLeft) return;
    if (wasAway && this.error === t('unreachable')) this.error = '';
    let gone: Sent[] = [];
    await this.attempt(async () => (gone = await this.readState()));
    await this.findBackend();
    // When nothing is under way any more, the page also tells what was never stored.
    await this.readPage(wasAway && !this.isRunning);
    if (wasAway) this.outbox.findLost(gone, this.transcript.entries);
    if (!this.isRunning) this.outbox.catchUp();
    await this.readBranches();
  }

  private async readPage(isSettled: boolean, isOwnWay = false): Promise<void> {
    await this.attempt(async () => void this.readTimes(await this.readNewest(isSettled, 50)));
    this.closeEdits(isOwnWay);
  }

  /** Of messages that aren't here any more. Who hasn't left them by themselves goes on in the message box. */
  private closeEdits(isOwnWay: boolean): void {
    const { entries } = this.transcript;
    const shown = new Set(entries.map(({ key }) => key));
    for (const [key, draft] of Object.entries(this.edits)) {
      // One that is on its way is shown again if it is refused.
      if (shown.has(Number(key)) || draft.sent.length > 0) continue;
      delete this.edits[Number(key)];
      // Another tab shares the draft, and may have sent it.
      const isSent = entries.some(({ message }) => message.role === 'user' && textOf(message) === draft.text.trim());
      if (isOwnWay || !draft.isTouched || isSent) continue;
      this.outbox.append(draft.take());
      this.outbox.error = t(ownTexts.changedElsewhere);
    }
  }

  /** Another program may have worked here meanwhile, which nobody tells. */
  private async lookAgain(): Promise<void> {
    await this.wake();
    if (this.isRunning) return;
    const { entryIds } = await api.context(this.id, { leafId: this.place, tail: 1 });
    if (entryIds.at(-1) !== this.transcript.last?.end) await this.readPage(false);
  }

  private async readNewest(isSettled: boolean, tail: number): Promise<SessionContext> {
    const { seen } = this.transcript;
    const { place, moves } = this;
    const page = await api.context(this.id, { leafId: place, tail });
    // Who has gone elsewhere meanwhile must not see one branch and write to another.
    const isWanted = !this.hasLeft && moves === this.moves;
    // Nothing is on its way to where somebody has gone back: what isn't stored yet is said on the newest branch.
    const isAside = place !== null && place === this.place && !this.isRunning;
    if (isWanted && this.transcript.takeNewest(page, seen, isSettled, isAside)) this.hasNewBranches = true;
    const { length } = this.outbox.sending;
    this.outbox.look(this.transcript.entries);
    this.awaitsAnswer ||= this.outbox.sending.length < length;
    const { last } = this.transcript;
    if (this.awaitsAnswer && !this.isRunning && last?.message.role === 'assistant') {
      this.said = last.message;
      this.awaitsAnswer = false;
    }
    return page;
  }

  /** How long tools took that ran before: each began when the reply that asked for it was written down. */
  private async readTimes({ oldestEntryId, messages }: SessionContext): Promise<void> {
    const untimed = this.transcript.takeUntimed();
    if (!oldestEntryId || untimed.size === 0 || this.hasLeft) return;
    // The page is complete without them.
    const times = await api.times(this.id, oldestEntryId, messages.length + 50).catch(() => []);
    for (const { id, timestamp } of times) {
      const run = untimed.get(id);
      if (run?.endedAt) run.milliseconds = run.endedAt - Date.parse(timestamp);
    }
  }

  private async readBranches(): Promise<void> {
    if (!this.hasNewBranches || this.hasLeft) return;
    // A message on its way may begin another one.
    this.hasNewBranches = this.outbox.sending.length > 0;
    await this.attempt(() => this.branches.read());
  }

  /** Sessions of the external engine stay with it, but it isn't on every machine. */
  private async findBackend(): Promise<void> {
    if (this.agent || this.hasLeft) return;
    this.needsOtherBackend = await api.backend(this.id).then(
      (backend) => backend === 'rpc',
      () => false,
    );
  }

  /** Its disk may have been silent when somebody came. */
  private async wake(): Promise<void> {
    if (this.agent && !this.isDeaf) return;
    this.waking ??= this.command('get_state')
      .then(
        () => this.beginAnew(),
        () => this.findBackend(),
      )
      .finally(() => (this.waking = null));
    await this.waking;
  }

  async useOwnBackend(): Promise<void> {
    await this.attempt(async () => {
      await this.command('set_backend', { backend: 'quick' });
      await this.beginAnew();
    });
  }

  /** The conversation has another agent now. */
  private async beginAnew(): Promise<void> {
    this.needsOtherBackend = this.isLimited = false;
    this.error = '';
    this.leave();
    await this.join();
    await this.read();
  }

  /** Whoever only passes by on a search needs no times. */
  readOlder(tail = usualTail, isRead = tail === usualTail): Promise<void> {
    const before = this.transcript.edge;
    if (!before) return Promise.resolve();
    this.readingOlder ??= this.attempt(async () => {
      const page = await api.context(this.id, { before, tail });
      if (before !== this.transcript.edge) return;
      this.transcript.takeOlder(page);
      if (isRead) void this.readTimes(page);
    }).finally(() => (this.readingOlder = null));
    return this.readingOlder;
  }

  /** Reads as far back as an entry, and returns its place: less than 0 when it isn't in this branch. */
  async reach(entry: string): Promise<number> {
    const place = () => this.transcript.entries.findIndex(({ id }) => id === entry);
    await this.opened;
    for (let edge; place() < 0 && this.transcript.edge !== edge && !this.hasLeft;) {
      edge = this.transcript.edge;
      await this.readOlder(1000);
    }
    return place();
  }

  /** Does the same, and shows the other branch up to there if need be; unless the person goes on meanwhile. */
  async find(entry: string): Promise<number> {
    this.wanted = entry;
    const isWanted = () => this.wanted === entry && !this.hasLeft;
    let place = await this.reach(entry);
    if (place < 0 && isWanted()) {
      // Addresses may name anything: nothing can follow what isn't there.
      await this.attempt(async () => {
        const { entryIds } = await api.context(this.id, { leafId: entry });
        if (!entryIds.includes(entry) || !isWanted()) return;
        const shown = this.goTo(entry);
        this.wanted = entry;
        await shown;
      });
      place = await this.reach(entry);
    }
    return isWanted() ? place : -1;
  }

  /** Runs and queues are the stream's to tell. */
  private async renewLease(): Promise<void> {
    const isNews = this.newestState.ask();
    const state = await api.renewLease(this.id).catch(() => undefined);
    if (state && this.agent && isNews()) this.agent = state;
  }

  /** Returns what has waited until now, and does no more. */
  private async readState(): Promise<Sent[]> {
    const { runs, queues } = this.told;
    const known = this.transcript.entries;
    const isNews = this.newestState.ask();
    const state = await this.command<AgentState>('get_state');
    if (this.hasLeft) return [];
    if (!this.agent && state.backend === 'rpc')
      void this.command('get_tools').catch((error: unknown) => (this.isLimited = error instanceof ApiError));
    if (isNews()) this.agent = state;
    // What the stream has told since is newer.
    const gone = queues === this.told.queues ? this.outbox.update(state.queuedMessages, known) : [];
    if (runs === this.told.runs) {
      this.run = state.run;
      this.setRunning(state.isStreaming);
    }
    this.cost = (await this.command<{ cost: number }>('get_session_stats')).cost;
    return gone;
  }

  // What the stream tells.

  private setRunning(isRunning: boolean): void {
    this.running = isRunning;
    sessions.setRunning(this.id, isRunning);
    if (isRunning) return;
    this.retry = null;
    this.transcript.settle();
  }

  /** What a growing reply has new comes alone, in place of an update. */
  private take(event: AgentEvent | readonly Change[]): void {
    if (event instanceof Array) {
      this.grow(this.reply.grow(event));
      return;
    }
    if (event.type === 'message_start' || event.type === 'message_update' || event.type === 'message_end') {
      this.isTorn = false;
      this.reply.begin(event.message);
    }
    if (event.type === 'message_update') {
      if (event.message?.role === 'assistant') this.grow(event.message);
      return;
    }
    this.showGrowing();
    switch (event.type) {
      case 'connected':
        this.told.runs++;
        this.run = undefined;
        // Those that are still open follow.
        this.questions = [];
        this.isSummarising = false;
        // It may have begun from somewhere else while nobody looked. Who has come for an entry sees that.
        if (event.isStreaming && !this.running && this.place !== null && this.wanted === null) this.follow(false);
        this.setRunning(event.isStreaming);
        // A stop has to say which run it means, and only the agent's state tells that now.
        if (event.isStreaming) void this.readState().catch(() => {});
        break;
      case 'resync':
        // What somebody has chosen is no message.
        void (event.reason === 'changed' ? this.readState().catch(() => {}) : this.read());
        break;
      case 'agent_start':
        this.told.runs++;
        this.run = event.run;
        this.error = '';
        this.setRunning(true);
        // The run goes on from somewhere else, so that is what there is to see.
        if (this.place !== null) this.follow(false);
        break;
      case 'message_start':
        if (event.message.role !== 'assistant') break;
        // The turn before is over, with all that its tools have done.
        if (Object.keys(this.transcript.last?.runs ?? {}).length > 0) sessions.tellNews(this.id);
        this.show(event.message, true);
        break;
      case 'message_end':
        this.finish({ ...event.message, transcriptNotices: event.transcriptNotices });
        break;
      case 'user_message_entry':
        this.transcript.name(event.message, event.entryId);
        // Where someone went back first, here or in another tab, what is shown may not be what it follows.
        if (this.isFromElsewhere || this.hasNewBranches) void this.readPage(false).then(() => this.readBranches());
        void this.readBranches();
        break;
      case 'tool_execution_start':
        this.transcript.begin(event.toolCallId);
        if (event.toolName === 'subagent') sessions.lookSoon();
        break;
      case 'tool_execution_update':
        this.transcript.caller(event.toolCallId)?.runs[event.toolCallId]?.show(event.partialResult);
        break;
      case 'tool_execution_end':
        this.transcript.finish(event.toolCallId, event.result, event.isError);
        break;
      case 'retry_scheduled':
        this.transcript.dropFailed();
        this.said = null;
        this.retry = event;
        break;
      case 'mcp_servers':
        this.servers = event;
        break;
      case 'compaction':
        if (event.active) {
          this.isSummarising = true;
          break;
        }
        // It is over when the page knows where it has led: whoever has waited on another branch comes back at once.
        this.hasNewBranches = true;
        void this.readBranches().then(() => (this.isSummarising = false));
        if (!this.isRunning) void this.read();
        break;
      case 'queue_update':
        this.told.queues++;
        this.outbox.update(event);
        break;
      case 'prompt_error':
        this.tell(event.errorMessage);
        this.outbox.refuse();
        break;
      case 'prompt_done':
        this.told.runs++;
        this.run = undefined;
        this.questions = [];
        // Whatever the run was given has arrived, or came back.
        this.outbox.catchUp();
        this.outbox.sending = [];
        if (event.aborted) this.error = '';
        this.setRunning(false);
        void this.read().then(() => this.tell(this.error));
        void sessions.refresh();
        break;
      case 'session_info_changed':
        void sessions.refresh();
        break;
      case 'extension_ui_request':
        this.forgetQuestion(event.id);
        if (answerable.includes(event.method)) this.questions = [...this.questions, event];
        break;
      case 'extension_ui_closed':
        this.forgetQuestion(event.id);
        break;
      case 'session_shutdown':
        // Asking for its state would start the engine again.
        this.questions = [];
        this.setRunning(false);
        this.outbox.takeBack(this.outbox.written);
        // What it hadn't stored by then is lost.
        void this.readPage(true);
        break;
    }
  }

  private grow(message: Message | null): void {
    if (message) {
      this.growing = message;
      // Models send many pieces a frame.
      this.frame ??= requestAnimationFrame(() => this.showGrowing());
    } else if (!this.isTorn) {
      this.isTorn = true;
      // Whoever begins to follow is told all that there is.
      this.leave();
      void this.join();
    }
  }

  /** A reply that failed says so itself. */
  private tell(error: string): void {
    this.error = this.transcript.last?.message.errorMessage === error ? '' : error;
  }

  private showGrowing(): void {
    if (this.frame !== null) cancelAnimationFrame(this.frame);
    this.frame = null;
    if (this.growing) this.show(this.growing, true);
    this.growing = null;
  }

  private show(message: Message, isLive: boolean): void {
    this.retry = null;
    this.transcript.show(message, isLive);
  }

  private finish(message: Message): void {
    if (message.role === 'toolResult') {
      this.transcript.takeResult(message, null);
      return;
    }
    if (message.role === 'user') {
      this.isFromElsewhere = !this.outbox.arrive(textOf(message));
      // The model may be asked much later: servers connect first, or a summary is written.
      this.told.runs++;
      this.setRunning(true);
    }
    this.show(message, false);
    if (message.role !== 'assistant') return;
    this.said = message;
    // A run may take an hour: what it costs shows meanwhile.
    void this.readState().catch(() => {});
  }

  // What the person asks for.

  command<T>(type: string, members: object = {}): Promise<T> {
    return api.command<T>(this.id, { type, ...members });
  }

  /** Does what a control asks for, and says why when it fails. */
  async attempt(work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch (error) {
      if (!this.hasLeft) this.error = words(error);
    }
  }

  /** Throws when the server refuses the message, which is then the sender's to keep. */
  send(prompt: Prompt, way: Way = {}): Promise<void> {
    this.error = '';
    this.wanted = null;
    const forked = () => (this.hasNewBranches = true);
    const sent = this.outbox.send(prompt, { known: this.transcript.entries, forked, ...way });
    void sent.then(() => this.wake(), () => {});
    return sent;
  }

  /** Wakes the agent anew, with the tools, skills and settings that there are now. */
  async reload(): Promise<void> {
    await this.command('reload');
    this.equippedAt = Date.now();
    this.servers = { connecting: [], failed: [] };
    await this.read();
  }

  private forgetQuestion(id: string): void {
    this.questions = this.questions.filter((question) => question.id !== id);
  }

  async answer({ id }: Question, members: object): Promise<void> {
    if (!this.questions.some((question) => question.id === id)) return;
    await this.command('extension_ui_response', { id, ...members });
    this.forgetQuestion(id);
  }

  async stop(): Promise<void> {
    try {
      this.outbox.takeBack((await this.command<Partial<Queue> | null>('abort', { run: this.run })) ?? {});
    } catch (error) {
      // It may have ended by itself just now.
      await this.attempt(() => this.readState());
      if (this.isRunning) this.error = words(error);
    }
  }

  /** Shortens what is shown, wherever the agent is. False when there is nothing to summarise. */
  async summarise(): Promise<boolean> {
    const { place } = this;
    const newest = async () => (await api.context(this.id, { tail: 1 })).entryIds.at(-1);
    const before = await newest();
    if (place !== null) await this.command('navigate_tree', { targetId: place });
    await this.command('compact');
    const isDone = (await newest()) !== before;
    if (isDone) {
      // Who has gone to another branch meanwhile stays there.
      if (this.place === place) this.place = null;
      this.hasNewBranches = true;
    }
    await this.read();
    return isDone;
  }

  /** What nobody has read yet stands in the message box again. */
  async takeBack(): Promise<void> {
    this.outbox.takeBack(await this.command<Queue>('clear_queue'));
  }

  /** The next message waits for it: it is meant for the model and the tools that were chosen before. */
  async change(type: string, members: () => object | Promise<object>): Promise<void> {
    await this.outbox.inTurn(async () => this.command(type, await members()));
    await this.readState();
  }

  // Branches.

  /** The ways to choose from where this entry begins one of them. */
  placeOf(entry: Entry): Place | undefined {
    const place = this.branches.find(entry.id);
    if (!place) return undefined;
    const before = this.transcript.entries[this.transcript.entries.indexOf(entry) - 1];
    const isFirst = before ? this.branches.find(before.id) !== place : !this.transcript.hasOlder;
    return isFirst ? place : undefined;
  }

  choose({ fork, way }: Place, step: number): Promise<void> {
    // Who presses twice goes two ways on, though the first one may still be on its way.
    const wanted = fork.ways.findIndex((node) => endOf(node) === this.place);
    const chosen = fork.ways[(wanted < 0 ? way : wanted) + step];
    return chosen ? this.goTo(endOf(chosen)) : Promise.resolve();
  }

  /** Shows the branch that ends there. The next message follows it. */
  async goTo(entry: string | null, isOwnWay = true): Promise<void> {
    this.place = entry;
    await this.readPage(false, isOwnWay);
    await this.readBranches();
  }

  /** Back to where the agent works. */
  follow(isOwnWay = true): void {
    void this.goTo(null, isOwnWay);
  }

  /** Repeats a question that nothing came of, or lets the agent go on with what it had begun. */
  async askAgain(): Promise<void> {
    const { entries } = this.transcript;
    const question = entries.findLast(({ message }) => message.role === 'user');
    const answer = question ? entries.slice(entries.indexOf(question) + 1) : [];
    const isBegun = answer.some(({ message, runs }) => textOf(message).trim() || Object.keys(runs).length > 0);
    if (question?.id && !isBegun) await this.sendAgain(question, promptOf(question.message));
    else await this.send({ ...nothing, text: t(['Please go on.', '请继续。', '請繼續。']) });
  }

  /** Sends a message anew: what followed its first form stays in a branch of its own. */
  sendAgain(entry: Entry, prompt: Prompt): Promise<void> {
    // What is refused stands in its box again, which may be gone by then.
    return this.replace(entry, prompt).finally(() => setTimeout(() => this.closeEdits(false)));
  }

  private async replace(entry: Entry, prompt: Prompt): Promise<void> {
    const { id } = entry;
    if (!id) return;
    const { place } = this;
    let known = this.transcript.entries;
    const parent = (await insist(() => api.entry(this.id, id))).parentId ?? '';
    if (this.isRunning) throw new Error(t(ownTexts.waitForEnd));
    // Who has gone to another branch meanwhile stays there.
    if (this.place === place) {
      known = this.transcript.entries;
      this.place = parent;
      this.transcript.cutFrom(entry);
    }
    try {
      await this.send(prompt, { known, place: parent });
      delete this.edits[entry.key];
    } catch (error) {
      if (this.place === parent) {
        this.place = place ?? known.at(-1)?.end ?? null;
        this.transcript.entries = known;
      }
      throw error;
    }
  }
}

let current: Conversation | null = null;

/** The tab follows one session at a time. */
export function openConversation(id: string): Conversation {
  if (current?.id !== id) {
    current?.close();
    current = new Conversation(id);
  }
  return current;
}
