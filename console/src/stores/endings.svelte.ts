// How runs ended that nobody has looked at in this browser since. The server keeps nothing for it.
import { api, ApiError } from '../api/client';
import type { Message, SessionInfo, ToolResult } from '../api/types';
import { keep } from './preferences.svelte';

export type Ending = 'done' | 'failed' | 'cancelled' | 'interrupted';

/** What all tabs know. */
interface Known {
  /** Until when changes have been looked into, by the server's clock. */
  until: string;
  /** By session. Runs that are under way stand here too: whoever finds them ended asks how. */
  runs: Record<string, Ending | 'open'>;
}

const place = 'corvid-endings';
const dayBefore = () => new Date(Date.now() - 86_400_000).toISOString();

/** Its last words were calls of tools. Programs write the reason in two ways. */
export const callsTools = ({ stopReason }: Message) => stopReason?.toLowerCase() === 'tooluse';

/** The person stopped it. Its result tells so in its last words only. */
export const wasCancelled = (content: ToolResult['content'] = []) => {
  const last = content.at(-1);
  return last?.type === 'text' && /(Command|Operation) aborted\s*$/i.test(last.text);
};

function endingOf(last: Message, results: Message[]): Ending {
  if (last.stopReason === 'error') return 'failed';
  const content = results.at(-1)?.content;
  if (last.stopReason === 'aborted' || (Array.isArray(content) && wasCancelled(content))) return 'cancelled';
  return last.role === 'user' || callsTools(last) ? 'interrupted' : 'done';
}

export class Endings {
  private known = $state.raw<Known>(this.read());
  private isAsking = false;

  constructor() {
    addEventListener('storage', ({ key }) => key === place && (this.known = this.read()));
  }

  private read(): Known {
    return JSON.parse(localStorage.getItem(place) ?? 'null') ?? { until: dayBefore(), runs: {} };
  }

  private write(known: Known): void {
    const text = JSON.stringify(known);
    if (text === JSON.stringify(this.known)) return;
    this.known = known;
    keep(place, text);
  }

  of(id: string): Ending | null {
    const ending = this.known.runs[id];
    return ending && ending !== 'open' ? ending : null;
  }

  /** Someone looks at it now. */
  forget(id: string): void {
    if (!this.of(id)) return;
    const { [id]: _, ...runs } = this.known.runs;
    this.write({ ...this.known, runs });
  }

  /** Asks about those that have ended or changed since anyone looked. */
  async update(sessions: readonly SessionInfo[], running: ReadonlySet<string>, isSeen: (id: string) => boolean) {
    // Sub-agents are told of by whom they work for.
    const own = sessions.filter(({ relation }) => relation?.kind !== 'subagent');
    const runs: Known['runs'] = {};
    for (const { id } of own) {
      const before = this.known.runs[id];
      if (running.has(id)) runs[id] = 'open';
      else if (before) runs[id] = before;
    }
    this.write({ ...this.known, runs });
    if (this.isAsking) return;
    this.isAsking = true;
    const { until } = this.known;
    // After a move to another disk all have changed. Nobody misses the oldest.
    const changed = own
      .filter(({ id, modified }) => !running.has(id) && (runs[id] === 'open' || modified > until))
      .slice(0, 100);
    const found = await Promise.all(changed.map(({ id }) => this.ask(id, runs[id] === 'open' ? '' : until)));
    const told = { ...this.known.runs };
    changed.forEach(({ id }, index) => {
      const ending = found[index];
      if (ending && !isSeen(id)) told[id] = ending;
      else if (ending !== undefined) delete told[id];
    });
    const newest = own.reduce((newest, { modified }) => (modified > newest ? modified : newest), until);
    this.write({ until: found.includes(undefined) ? until : newest, runs: told });
    this.isAsking = false;
  }

  /** Null where no run has ended since, undefined where nothing can be known yet. */
  private async ask(id: string, since: string): Promise<Ending | null | undefined> {
    try {
      const { messages } = await api.context(id, { tail: 1 });
      const at = messages.findLastIndex(({ role }) => role === 'user' || role === 'assistant');
      const last = messages[at];
      // Names and choices change a session, too.
      if (!last || (since && (last.timestamp ?? Infinity) <= Date.parse(since))) return null;
      return endingOf(last, messages.slice(at + 1).filter(({ role }) => role === 'toolResult'));
    } catch (error) {
      return error instanceof ApiError ? null : undefined;
    }
  }
}
