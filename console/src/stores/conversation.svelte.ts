// One session as the stream and the stored pages tell it.
import { tick } from 'svelte';
import { api, ApiError, words } from '../api/client';
import { stream } from '../api/stream';
import type { AgentEvent, AgentState, Block, Message, ToolResult } from '../api/types';
import { sessions } from './sessions.svelte';

export interface Entry {
  key: number;
  id: string | null;
  message: Message;
  /** Still growing. */
  isLive: boolean;
}

export interface ToolRun {
  state: 'running' | 'done' | 'failed' | 'interrupted';
  result: ToolResult | null;
  startedAt: number | null;
  milliseconds: number | null;
}

export interface Image {
  data: string;
  mimeType: string;
}

export function blocksOf(message: Message): Block[] {
  const content = message.content ?? [];
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}

export const textOf = (message: Message) =>
  blocksOf(message)
    .flatMap((block) => (block.type === 'text' ? [block.text] : []))
    .join('\n');

export class Conversation {
  entries = $state<Entry[]>([]);
  tools = $state<Record<string, ToolRun>>({});
  agent = $state.raw<AgentState | null>(null);
  /** In dollars, for the whole session. */
  cost = $state(0);
  isRunning = $state(false);
  isLoading = $state(true);
  hasOlder = $state(false);
  isReadingOlder = false;
  isHistoryMissing = $state(false);
  error = $state('');
  retry = $state.raw<Extract<AgentEvent, { type: 'retry_scheduled' }> | null>(null);
  queue = $state.raw<{ steering: string[]; followUp: string[] }>({ steering: [], followUp: [] });
  /** What the person folded or unfolded: it outlives the elements, which exist only while they are in sight. */
  unfolded = $state<Record<string, boolean>>({});
  /** Entries are being added before the others. */
  isPrepending = $state(false);
  /** Sent, but not yet seen in the conversation. */
  sending = $state<string[]>([]);

  /** Settled when nothing that happens from now on is missed, or when the stream keeps us waiting. */
  readonly joined: Promise<void>;

  private nextKey = 0;
  private oldest: string | null = null;
  private growing: Message | null = null;
  private frame: number | null = null;
  private readonly leave: () => void;
  private hasLeft = false;

  constructor(readonly id: string) {
    let join = () => {};
    this.joined = new Promise((resolve) => {
      join = resolve;
      setTimeout(resolve, 5000);
    });
    this.leave = stream.subscribe<AgentEvent>('agent:' + id, {
      event: (event) => {
        join();
        this.take(event);
      },
      resync: () => void this.read(),
      refused: (message) => {
        join();
        this.error = message;
      },
    });
    void this.read();
  }

  close(): void {
    this.hasLeft = true;
    this.leave();
  }

  /** Reads the newest stored page; what the stream told meanwhile stays. */
  async read(): Promise<void> {
    await Promise.all([this.readPage(), this.readState()]);
    this.isLoading = false;
  }

  async readOlder(): Promise<void> {
    if (!this.oldest || this.isReadingOlder) return;
    this.isReadingOlder = true;
    await this.readPage(this.oldest);
    this.isReadingOlder = false;
  }

  private async readPage(before?: string): Promise<void> {
    try {
      const page = await api.context(this.id, before);
      if (this.hasLeft) return;
      const known = new Set(this.entries.map((entry) => entry.id));
      const added: Entry[] = [];
      page.messages.forEach((message, index) => {
        const id = page.entryIds[index] ?? null;
        if (message.role === 'toolResult') this.takeResult(message);
        else if (!known.has(id) && !this.give(message, id)) added.push(this.entry(message, id));
      });
      const reachesBack = before !== undefined || this.entries.length === 0;
      if (before === undefined) {
        this.insertNew(added);
      } else {
        this.isPrepending = true;
        this.entries.unshift(...added);
        void tick().then(() => (this.isPrepending = false));
      }
      if (reachesBack) {
        this.oldest = page.oldestEntryId;
        this.hasOlder = page.hasMore;
      }
      this.isHistoryMissing = false;
    } catch (error) {
      if (error instanceof ApiError && error.isNotBuilt) this.isHistoryMissing = true;
      else this.error = words(error);
    }
  }

  /** Stored messages go before those that the stream told later. */
  private insertNew(added: Entry[]): void {
    for (const entry of added) {
      const time = entry.message.timestamp ?? 0;
      let at = this.entries.length;
      while (at > 0 && (this.entries[at - 1]?.message.timestamp ?? 0) > time) at--;
      this.entries.splice(at, 0, entry);
    }
  }

  private async readState(): Promise<void> {
    try {
      const { state } = await api.agentState(this.id);
      if (!state || this.hasLeft) return;
      this.agent = state;
      this.queue = state.queuedMessages;
      this.setRunning(state.isStreaming);
      this.cost = (await api.command<{ cost: number }>(this.id, { type: 'get_session_stats' })).cost;
    } catch (error) {
      if (!(error instanceof ApiError && error.isNotBuilt)) this.error = words(error);
    }
  }

  private entry(message: Message, id: string | null = null, isLive = false): Entry {
    return { key: this.nextKey++, id, message, isLive };
  }

  /** Gives a message that is shown already its stored form. */
  private give(message: Message, id: string | null): boolean {
    const entry = this.entries.findLast(
      (entry) => entry.message.role === message.role && entry.message.timestamp === message.timestamp,
    );
    if (!entry || message.timestamp === undefined) return false;
    if (id) entry.id = id;
    return true;
  }

  private setRunning(isRunning: boolean): void {
    this.isRunning = isRunning;
    if (isRunning) return;
    this.retry = null;
    for (const entry of this.entries) if (entry.isLive) entry.isLive = false;
    for (const tool of Object.values(this.tools)) if (tool.state === 'running') tool.state = 'interrupted';
  }

  private take(event: AgentEvent): void {
    if (event.type === 'message_update') {
      // Models send many pieces a frame, and each brings the whole message.
      if (event.message?.role === 'assistant') this.growing = event.message;
      this.frame ??= requestAnimationFrame(() => this.showGrowing());
      return;
    }
    this.showGrowing();
    switch (event.type) {
      case 'connected':
        this.setRunning(event.isStreaming);
        break;
      case 'resync':
        void this.read();
        break;
      case 'agent_start':
        this.error = '';
        this.setRunning(true);
        break;
      case 'message_start':
        if (event.message.role === 'assistant') this.grow(event.message, true);
        break;
      case 'message_end':
        this.finish(event.message);
        break;
      case 'user_message_entry':
        this.give(event.message, event.entryId);
        break;
      case 'tool_execution_start':
        this.tools[event.toolCallId] = { state: 'running', result: null, startedAt: Date.now(), milliseconds: null };
        break;
      case 'tool_execution_update': {
        const tool = this.tools[event.toolCallId];
        if (tool) tool.result = event.partialResult;
        break;
      }
      case 'tool_execution_end': {
        const startedAt = this.tools[event.toolCallId]?.startedAt ?? null;
        this.tools[event.toolCallId] = {
          state: event.isError ? 'failed' : 'done',
          result: event.result,
          startedAt,
          milliseconds: startedAt === null ? null : Date.now() - startedAt,
        };
        break;
      }
      case 'retry_scheduled':
        this.retry = event;
        break;
      case 'queue_update':
        this.queue = event;
        break;
      case 'prompt_error':
        this.error = event.errorMessage;
        break;
      case 'prompt_done':
        if (event.aborted) this.error = '';
        this.sending = [];
        this.setRunning(false);
        void this.readState();
        void sessions.refresh();
        break;
      case 'session_info_changed':
        void sessions.refresh();
        break;
    }
  }

  private showGrowing(): void {
    if (this.frame !== null) cancelAnimationFrame(this.frame);
    this.frame = null;
    if (this.growing) this.grow(this.growing, true);
    this.growing = null;
  }

  /** Changes only the blocks that changed, so that nothing else is drawn again. */
  private grow(message: Message, isLive: boolean): void {
    this.retry = null;
    let entry = this.entries.findLast((entry) => entry.message.role === 'assistant');
    if (!entry?.isLive && entry?.message.timestamp !== message.timestamp) entry = undefined;
    if (!entry) {
      this.entries.push(this.entry(message, null, isLive));
      return;
    }
    entry.isLive = isLive;
    const shown = entry.message.content;
    if (!Array.isArray(shown) || !Array.isArray(message.content)) {
      entry.message = message;
      return;
    }
    message.content.forEach((block, index) => {
      const old = shown[index];
      if (old?.type === 'text' && block.type === 'text') old.text = block.text;
      else if (old?.type === 'thinking' && block.type === 'thinking') old.thinking = block.thinking;
      else shown[index] = block;
    });
    Object.assign(entry.message, { ...message, content: shown });
  }

  private finish(message: Message): void {
    if (message.role === 'assistant') {
      this.grow(message, false);
    } else if (message.role === 'toolResult') {
      this.takeResult(message);
    } else {
      const sent = this.sending.indexOf(textOf(message));
      if (sent >= 0) this.sending.splice(sent, 1);
      if (!this.give(message, null)) this.entries.push(this.entry(message));
    }
  }

  private takeResult({ toolCallId, content, details, isError }: Message): void {
    if (!toolCallId) return;
    const known = this.tools[toolCallId];
    if (known?.result && known.state !== 'running' && known.state !== 'interrupted') return;
    this.tools[toolCallId] = {
      state: isError ? 'failed' : 'done',
      result: { content: Array.isArray(content) ? content : [], details },
      startedAt: known?.startedAt ?? null,
      milliseconds: known?.milliseconds ?? null,
    };
  }

  /** Throws when the server refuses the message, which is then the sender's to keep. */
  async send(message: string, images: Image[], behavior: 'steer' | 'followUp'): Promise<void> {
    this.error = '';
    const isQueued = this.isRunning;
    if (!isQueued) this.sending.push(message);
    try {
      await api.command(this.id, { type: 'prompt', message, images, streamingBehavior: behavior });
    } catch (error) {
      this.sending = this.sending.filter((text) => text !== message);
      throw error;
    }
  }

  async stop(): Promise<void> {
    try {
      await api.command(this.id, { type: 'abort' });
    } catch (error) {
      // It may have ended by itself just now.
      await this.readState();
      if (this.isRunning) this.error = words(error);
    }
  }

  /** Returns the texts that nobody has read yet. */
  async takeBack(): Promise<string[]> {
    const taken = await api.command<{ steering: string[]; followUp: string[] }>(this.id, { type: 'clear_queue' });
    return [...taken.steering, ...taken.followUp];
  }

  async setModel(provider: string, modelId: string): Promise<void> {
    await api.command(this.id, { type: 'set_model', provider, modelId });
    await this.readState();
  }

  async setThinkingLevel(level: string): Promise<void> {
    await api.command(this.id, { type: 'set_thinking_level', level });
    await this.readState();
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
