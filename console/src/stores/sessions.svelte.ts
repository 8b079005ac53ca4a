// The sessions at the side.
import { api, ApiError, words, type ForkOptions } from '../api/client';
import { Newest } from '../api/newest';
import type { Arrangement, SessionInfo } from '../api/types';
import { whenBack } from '../back';
import { lastPart, parentOf } from '../paths';
import { router } from '../router.svelte';
import { Endings, type Ending } from './endings.svelte';
import { openFolder } from './folder.svelte';
import { t } from './preferences.svelte';

const isSeen = (id: string) => router.session === id && document.visibilityState === 'visible';

class SessionStore {
  list = $state.raw<SessionInfo[]>([]);
  running = $state.raw<ReadonlySet<string>>(new Set());
  waiting = $state.raw<ReadonlySet<string>>(new Set());
  arrangement = $state.raw<Arrangement>({ sessions: {}, projects: {} });
  /** By the roots that are git's own. */
  private readonly newestWorktrees = $derived(
    new Map(
      this.list.filter((session) => session.rootIsGitFolder).toReversed().map(({ projectRoot = '', cwd }) => [projectRoot, cwd]),
    ),
  );
  private readonly endings = new Endings();
  error = $state('');
  private readonly newestList = new Newest();
  private readonly newestArrangement = new Newest();
  /** How many changes of it the server may not know yet. */
  private rearranging = 0;
  private readAt = 0;
  private version = '';
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** Not before there is a place to show them: the login page may ask for nothing. */
  follow(): void {
    void this.look();
    whenBack(() => void this.look());
  }

  /** Sessions also start and end elsewhere: in other tabs, or as sub-agents. */
  private async look(): Promise<void> {
    clearTimeout(this.timer);
    if (router.session) this.see(router.session);
    // Whoever looks elsewhere still reads in the tab's title that somebody waits.
    const isVisible = document.visibilityState === 'visible';
    try {
      const isFirst = this.readAt === 0;
      const list = isFirst && this.refresh();
      const now = await api.running();
      if (!isFirst) this.error = '';
      // The open conversation doesn't wait for the list to know whether it works.
      this.takeRunning(new Set(now.runningSessionIds));
      this.waiting = new Set(now.awaitingInputSessionIds);
      await list;
      const version = `${now.sessionListVersion} ${now.sessionUiStateRevision}`;
      // Other programs write sessions too, which the server sees when it is asked for them.
      if (!isFirst && (version !== this.version || Date.now() - this.readAt > 60_000)) await this.refresh();
      this.version = version;
      void this.endings.update(this.list, this.running, isSeen);
    } catch (error) {
      this.fail(error);
    }
    clearTimeout(this.timer); // of one that has ended meanwhile
    this.timer = setTimeout(() => void this.look(), isVisible ? 4000 : 15_000);
  }

  /** Who works has just changed, which the server knows in a moment. */
  lookSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.look(), 700);
  }

  async refresh(): Promise<void> {
    const isNews = this.newestList.ask();
    try {
      const { sessions } = await api.sessions();
      if (!isNews()) return;
      this.list = sessions;
      this.readAt = Date.now();
      this.error = '';
      // The list is useful without its pins.
      if (this.rearranging === 0) await this.arrange(api.arrangement()).catch(() => {});
    } catch (error) {
      this.fail(error);
    }
  }

  private fail(error: unknown): void {
    // That the server can't be reached is told for the whole page.
    if (error instanceof ApiError) this.error = words(error);
  }

  find(id: string): SessionInfo | undefined {
    return this.list.find((session) => session.id === id);
  }

  /** Shows a new session at once, which the list may have brought before. */
  add(session: Omit<SessionInfo, 'created' | 'modified'>): void {
    const others = this.list.filter(({ id }) => id !== session.id);
    const now = new Date().toISOString();
    this.list = [{ ...session, created: now, modified: now }, ...others];
  }

  /** What the open session's stream tells comes before anyone asks. */
  setRunning(id: string, isRunning: boolean): void {
    if (this.running.has(id) === isRunning) return;
    this.lookSoon();
    this.takeRunning(new Set(isRunning ? [...this.running, id] : [...this.running].filter((other) => other !== id)));
  }

  private takeRunning(running: ReadonlySet<string>): void {
    const done = [...this.running].filter((id) => !running.has(id));
    this.running = running;
    for (const id of done) this.tellNews(id);
  }

  /** The agent may have changed files. */
  tellNews(id: string): void {
    const session = this.find(id);
    if (session) openFolder(session.cwd).news++;
  }

  /** Someone looks at it now. */
  see(id: string): void {
    if (isSeen(id)) this.endings.forget(id);
  }

  /** What there is to say about a session, in the words of its row. */
  stateOf(id: string): 'waits' | 'works' | Ending | null {
    return this.waiting.has(id) ? 'waits' : this.running.has(id) ? 'works' : this.endings.of(id);
  }

  async rename(id: string, name: string): Promise<void> {
    await api.rename(id, name);
    await this.refresh();
  }

  async nameByItself(id: string): Promise<void> {
    await api.nameByItself(id);
    await this.refresh();
  }

  async mark(id: string, mark: 'pinned' | 'archived', isOn: boolean): Promise<void> {
    const { sessions } = this.arrangement;
    const marks = { ...sessions[id], [`${mark}At`]: isOn ? Date.now() : undefined };
    await this.rearrange({ sessions: { ...sessions, [id]: marks } }, api.arrange('set', { ids: [id], [mark]: isOn }));
  }

  /** What a session's project is called: as people say, or like its folder. */
  projectName({ projectKey, projectRoot, cwd }: SessionInfo): string {
    return this.arrangement.projectNames?.[projectKey ?? ''] ?? lastPart(this.namedFolder(projectRoot ?? cwd));
  }

  /** Where somebody goes on in a project: not among git's own files, but where they were last. */
  workFolder(root: string): string {
    return this.newestWorktrees.get(root) ?? root;
  }

  /** The folder after which a project is called: ".bare" says less than what is around it. */
  namedFolder(root: string): string {
    return lastPart(root).startsWith('.') && this.workFolder(root) !== root ? parentOf(root) : root;
  }

  async renameProject(projectKey: string, name: string): Promise<void> {
    await this.arrange(api.arrange('rename-project', { projectKey, name }));
  }

  async pinProject(projectKey: string, root: string, pinned: boolean): Promise<void> {
    await this.arrange(api.arrange('pin-project', { projectKey, root, pinned }));
  }

  /** Changes places with its neighbour in `shown`, which are all projects as they stand now. */
  async moveProject(projectKey: string, shown: string[], by: 1 | -1): Promise<void> {
    const place = shown.indexOf(projectKey);
    const anchorKey = shown[place + by];
    const position = by > 0 ? 'after' : 'before';
    const projectOrder = shown.toSpliced(place, 1).toSpliced(place + by, 0, projectKey);
    const move = () => api.arrange('move-project', { projectKey, anchorKey, position });
    await this.rearrange({ projectOrder }, api.arrange('add-projects', { keys: shown }).then(move));
  }

  /** Rows move at once, and not when somebody has opened their menu again. */
  private async rearrange(change: Partial<Arrangement>, request: Promise<Arrangement>): Promise<void> {
    const before = this.arrangement;
    const now = (this.arrangement = { ...before, ...change });
    this.newestArrangement.ask()(); // an answer that is still on its way knows nothing of it
    this.rearranging++;
    try {
      await this.arrange(request);
    } catch (error) {
      if (this.arrangement === now) this.arrangement = before;
      throw error;
    } finally {
      this.rearranging--;
    }
  }

  private async arrange(request: Promise<Arrangement>): Promise<void> {
    const isNews = this.newestArrangement.ask();
    const arrangement = await request;
    if (isNews()) this.arrangement = arrangement;
  }

  /** Returns the id of the copy, which has all of the newest branch when no entry is named. */
  async fork(id: string, from: ForkOptions = {}): Promise<string> {
    const { sessionId } = await api.fork(id, from);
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
    // Nobody comes back to what was begun there, and the browser has only so much room for drafts.
    for (const name of Object.keys(localStorage))
      if (name.startsWith(`corvid-draft:${id}`)) localStorage.removeItem(name);
    await this.refresh();
  }
}

export const sessions = new SessionStore();

/** What it is called, or what was said first; empty where there is neither, which the server tells in English. */
export const ownTitle = ({ name, firstMessage }: SessionInfo) => {
  const said = firstMessage === '(no messages)' ? '' : firstMessage.trim().slice(0, 200);
  // Copies of a session without a name are all called so.
  return name?.trim().replace(/^Session(?= · [0-9a-f]{4}$)/, () => said || 'Session') || said;
};
export const sessionTitle = (session: SessionInfo) => ownTitle(session) || t('untitled');

/** Where nobody has chosen a folder: that of the address or of the last conversation here, or else of the newest. */
export const usualFolder = () =>
  router.open('folder') || localStorage.getItem('corvid-folder') || (sessions.list[0]?.cwd ?? '');
