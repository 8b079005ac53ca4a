// The sessions at the side.
import { api, ApiError, words } from '../api/client';
import type { SessionInfo, SessionMarks } from '../api/types';

const OWN = 'corvid-sessions';

function readOwn(): SessionInfo[] {
  try {
    return JSON.parse(localStorage.getItem(OWN) ?? '[]') as SessionInfo[];
  } catch {
    return [];
  }
}

class SessionStore {
  list = $state.raw<SessionInfo[]>([]);
  running = $state.raw<ReadonlySet<string>>(new Set());
  waiting = $state.raw<ReadonlySet<string>>(new Set());
  marks = $state.raw<Record<string, SessionMarks>>({});
  error = $state('');
  /** The server can't list sessions yet, so these are the ones started here. */
  isOwn = $state(false);
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** Not before there is a place to show them: the login page may ask for nothing. */
  follow(): void {
    void this.refresh();
    document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && this.refresh());
  }

  async refresh(): Promise<void> {
    clearTimeout(this.timer);
    try {
      const answer = await api.sessions();
      this.list = answer.sessions;
      this.running = new Set(answer.runningSessionIds);
      this.waiting = new Set(answer.awaitingInputSessionIds);
      this.isOwn = false;
      this.error = '';
      // The list is useful without its pins.
      this.marks = await api.marks().catch(() => this.marks);
    } catch (error) {
      if (error instanceof ApiError && error.isNotBuilt) {
        this.isOwn = true;
        this.list = readOwn();
        return;
      }
      this.error = words(error);
    }
    // Sessions also start and end elsewhere: in other tabs, or as sub-agents.
    if (document.visibilityState === 'visible') this.timer = setTimeout(() => void this.refresh(), 15_000);
  }

  find(id: string): SessionInfo | undefined {
    return this.list.find((session) => session.id === id);
  }

  /** Shows a new session at once. */
  add(id: string, cwd: string, firstMessage: string): void {
    const session = { id, cwd, firstMessage, modified: new Date().toISOString() };
    this.list = [session, ...this.list];
    // Kept for servers that can't list sessions.
    localStorage.setItem(OWN, JSON.stringify([session, ...readOwn()].slice(0, 50)));
  }

  async rename(id: string, name: string): Promise<void> {
    await api.rename(id, name);
    await this.refresh();
  }

  async nameByItself(id: string): Promise<void> {
    await api.nameByItself(id);
    await this.refresh();
  }

  async mark(id: string, marks: { pinned?: boolean; archived?: boolean }): Promise<void> {
    this.marks = await api.mark(id, marks);
  }

  /** Returns the id of the copy, which ends with that entry or has all of the newest branch. */
  async fork(id: string, entry?: string): Promise<string> {
    const { sessionId } = await api.fork(id, entry);
    await this.refresh();
    return sessionId;
  }

  /** How many sessions go together with this one. */
  descendants(id: string): number {
    return this.list.filter(
      ({ parentSessionId, relation }) =>
        parentSessionId === id || (relation?.kind === 'subagent' && relation.parent_session_id === id),
    ).length;
  }

  async remove(id: string): Promise<void> {
    await api.deleteSession(id);
    await this.refresh();
  }
}

export const sessions = new SessionStore();
export const sessionTitle = (session: SessionInfo) => session.name || session.firstMessage.slice(0, 200);
