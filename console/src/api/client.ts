// Every request to the server, with its answer's type.
import { untrack } from 'svelte';
import { t } from '../stores/preferences.svelte';
import { reach } from './reach.svelte';
import type {
  Access,
  AgentState,
  Arrangement,
  Account,
  AppUpdate,
  Backend,
  ConnectionTest,
  CustomModel,
  CustomProvider,
  EditableText,
  EnabledModels,
  EntryTime,
  FileEntry,
  FolderListing,
  GitCommit,
  GitCommitDetails,
  GitDiff,
  GitFile,
  GitStatus,
  KeyProvider,
  McpServer,
  McpSignIn,
  McpTest,
  Models,
  ModelsConfig,
  NewSession,
  Notices,
  Package,
  PackageUpdate,
  ProjectTrust,
  ProxyStatus,
  ProviderUsage,
  QueueModes,
  RunningSessions,
  SearchHit,
  SessionContext,
  SessionInfo,
  SkillHit,
  Skills,
  SubagentKind,
  SubagentSettings,
  TextPage,
  ToolSettings,
  TreeNode,
  Worktree,
} from './types';
import { upload, type Payload } from './upload';

const ownTexts = {
  refusedBefore: [
    'The server before corvid refused this ({0})',
    'corvid 前面的服务器拒绝了此请求（{0}）',
    'corvid 前面的伺服器拒絕了此要求（{0}）',
  ],
  unknown: [
    "The connection broke, and it isn't known whether this was done. Look before you do it again.",
    '连接中断，无法得知此操作是否已完成。请先查看，再重试。',
    '連線中斷，無法得知此操作是否已完成。請先查看，再重試。',
  ],
} as const;

export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
    /** How long the server wants to be left alone. */
    readonly wait = 0,
  ) {
    super(message);
  }
}

/** What stands before the server can't reach it. */
class Unreached extends ApiError {}

/** The server may have heard what was asked, or not. */
class Unanswered extends Error {}

/** What stands before the server breaks it off each time. */
export class TooLarge extends Unanswered {}

export const isUnanswered = (error: unknown) => error instanceof Unanswered || error instanceof Unreached;

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

/** Asks until there is an answer. */
export async function insist<T>(ask: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      if (!isUnanswered(error)) throw error;
    }
    await pause(1000);
  }
}

/** Parts of the console that are there, by what has brought them. */
const brought = new WeakMap<object, unknown>();

/** Brings a part of the console. While the server is away, it waits for that; what is there is drawn at once. */
export function bring<T>(load: () => Promise<T>): T | Promise<T> {
  if (brought.has(load)) return brought.get(load) as T;
  // It may be back by the time it is asked, and the line may break again. What fails on has another reason.
  const again = () => insist(api.isThere).then(load);
  const coming = load().catch(again).catch(again);
  return coming.then((part) => {
    brought.set(load, part);
    return part;
  });
}

/** Names something that must count once, also when it is asked for again. */
export const newId = () =>
  // randomUUID exists on secure pages only, and the console may be opened through a plain address.
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');

/** The words to show for a failure. */
export const words = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Model services wrap what went wrong in JSON: this unwraps it. */
export function plain(text: string): string {
  const at = text.indexOf('{');
  const end = text.lastIndexOf('}') + 1;
  try {
    const told = JSON.parse(text.slice(at, end)) as { message?: unknown; error?: { message?: unknown } };
    const message = told.error?.message ?? told.message;
    return typeof message === 'string' ? text.slice(0, at) + message + text.slice(end) : text;
  } catch {
    return text;
  }
}

/** Undefined when it is no JSON. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** For `catch`, when the line has broken. */
const lose = (signal?: AbortSignal | null) => (error: unknown) => {
  if (signal?.aborted) throw error;
  reach.isLost = true;
  // It may be only this answer that is lost, and nobody may ask for anything else.
  isBack().catch(() => {});
  throw new Unanswered(t('unreachable'));
};

const encoded = (body: unknown) => (body instanceof FormData ? body : JSON.stringify(body)) as Payload;

/** It takes long on a slow line, and what stands before the server may never let it through. */
function isLarge(body: Payload): boolean {
  const parts = body instanceof FormData ? [...body.values()] : [body ?? ''];
  return parts.reduce((size, part) => size + (part instanceof File ? part.size : part.length), 0) > 1_000_000;
}

/** The server has answered this page before. What stands open here stays when it wants the password again. */
let wasLetIn = false;

async function reached(path: string, options: RequestInit): Promise<Response> {
  const send = isLarge(options.body as Payload) ? upload : fetch;
  const response = await send(path, options).catch(lose(options.signal));
  const isLocked = response.status === 401 && location.pathname !== '/login';
  if (isLocked && !wasLetIn) {
    location.assign('/login?next=' + encodeURIComponent(location.pathname + location.search + location.hash));
  }
  // Whether there is a password may be asked without it.
  wasLetIn ||= response.ok && path !== '/api/web-auth';
  reach.isLocked = isLocked && wasLetIn;
  // Somebody logs in elsewhere, and what is asked here goes on.
  if (reach.isLocked) lose()(null);
  reach.isLost = false;
  return response;
}

/** What is asked just now. */
interface Exchange {
  readonly stop: AbortController;
  /** When something of the answer came last, or when it began. */
  heardAt: number;
}
const underWay = new Set<Exchange>();

/**
 * A router may forget connections without a word, and a browser goes on using them for minutes. What gets no answer is
 * given up here, and asked for again under its name. `patience` is how long an answer may take.
 */
export async function renewConnections(patience: number): Promise<void> {
  const giveUp = (since: number) => underWay.forEach(({ stop, heardAt }) => heardAt < since && stop.abort());
  const begun = Date.now();
  giveUp(begun - patience);
  // Idle ones would be used next. A browser has six at most, and closes those on which nothing comes.
  const tries = Array.from({ length: 6 }, () =>
    fetch('/api/health', { cache: 'no-store', signal: AbortSignal.timeout(patience) }).catch(() => {}),
  );
  await Promise.all(tries);
  if (Date.now() - begun >= patience) giveUp(begun);
}

/** Bytes of an answer that comes long after its beginning on a slow line. */
const longAnswer = 50_000;

async function read(response: Response, exchange: Exchange): Promise<string> {
  exchange.heardAt = Date.now();
  // Read piece by piece, a compressed answer may cost its connection: browsers break that off at the last letter.
  if (Number(response.headers.get('Content-Length')) < longAnswer) return response.text();
  const pieces = response.body?.pipeThrough(new TextDecoderStream()).getReader();
  let text = '';
  for (let piece = await pieces?.read(); piece && !piece.done; piece = await pieces?.read()) {
    exchange.heardAt = Date.now();
    text += piece.value;
  }
  return text;
}

interface Options {
  signal?: AbortSignal;
  name?: string;
}

async function requestOnce<T>(method: string, path: string, body?: unknown, options: Options = {}): Promise<T> {
  // A large one may leave no room for anything else and be alive. `upload` looks after it.
  const payload = encoded(body);
  const canBeGivenUp = !isLarge(payload);
  for (;;) {
    const exchange = { stop: new AbortController(), heardAt: Date.now() };
    if (canBeGivenUp) underWay.add(exchange);
    try {
      return await converse<T>(method, path, payload, options, exchange);
    } catch (error) {
      if (!exchange.stop.signal.aborted || options.signal?.aborted) throw error;
    } finally {
      underWay.delete(exchange);
    }
  }
}

async function converse<T>(
  method: string,
  path: string,
  body: Payload,
  { signal: wish, name }: Options,
  exchange: Exchange,
): Promise<T> {
  const signal = wish ? AbortSignal.any([wish, exchange.stop.signal]) : exchange.stop.signal;
  const response = await reached(path, {
    method,
    signal,
    headers: {
      ...(name && { 'Idempotency-Key': name }),
      // Not for a server that has started since: it doesn't know what was done.
      ...(name && upSince && { 'Server-Uptime': String(Date.now() - upSince) }),
      ...(body !== undefined && !(body instanceof FormData) && { 'Content-Type': 'application/json' }),
    },
    body,
  });
  const text = await read(response, exchange).catch(lose(signal));
  const answer = parsed(text);
  if (response.ok && answer !== undefined) return answer as T;
  throw await refusal(response, text, answer);
}

/** How long the server knows what it has done, in milliseconds. */
const memory = 3_600_000;

/** When the server began, by this machine's clock; 0 until that is known. */
let upSince = 0;
let back: Promise<unknown> | null = null;
/** Settled when the server answers. All who wait for it ask together. */
const isBack = () =>
  (back ??= insist(api.isThere)
    .then(({ uptimeMs }) => (upSince = Date.now() - uptimeMs))
    .finally(() => (back = null)));

/**
 * Questions are asked again when the line has broken, so that no view stays without its answer. One that may be dropped
 * has a signal: then the server stops looking.
 */
async function ask<T>(path: string, signal?: AbortSignal): Promise<T> {
  for (let tries = 1; ; tries++) {
    try {
      return await requestOnce('GET', path, undefined, { signal });
    } catch (error) {
      // Something before the server may never let this one through.
      if (!isUnanswered(error) || tries === 5) throw error;
    }
    await isBack();
  }
}

/** The newest changes of what has a path. */
const newest = new Map<string, Promise<unknown>>();

/** What somebody wanted last has to reach the server last, also when the line holds up what they wanted before. */
function inTurn<T>(path: string, change: () => Promise<T>): Promise<T> {
  const answer = (newest.get(path) ?? Promise.resolve()).then(change);
  const isOver = () => {
    if (newest.get(path) === end) newest.delete(path);
  };
  const end = answer.then(isOver, isOver);
  newest.set(path, end);
  return answer;
}

function request<T>(method: string, path: string, body?: unknown): Promise<T> {
  if (!upSince) isBack().catch(() => {});
  if (method === 'GET') return ask(path);
  // Most of what is posted may be done side by side. The others say how one thing shall be.
  return method === 'POST' ? change(method, path, body) : inTurn(path, () => change(method, path, body));
}

/**
 * Changes are asked for until there is an answer. Each has a name, under which the server does it once: browsers, too,
 * ask again when a line breaks.
 */
async function change<T>(method: string, path: string, body: unknown): Promise<T> {
  // What isn't sent before the server is back can't have been done by the one before it.
  if (untrack(() => reach.isLost)) await isBack();
  const name = newId();
  const begun = Date.now();
  for (let tries = 1; ; tries++) {
    try {
      return await requestOnce(method, path, body, { name });
    } catch (error) {
      if (!isUnanswered(error)) throw error;
    }
    await pause(tries > 1 ? 1000 : 0);
    await isBack();
    if (tries === 5 && isLarge(encoded(body))) throw new TooLarge(t(ownTexts.unknown));
    if (Math.max(upSince, Date.now() - memory) > begun) throw new Unanswered(t(ownTexts.unknown));
  }
}

/** corvid refuses in JSON, and in plain text what it can't read. Anything else comes from a proxy before it. */
async function refusal({ status, headers }: Response, text: string, answer: unknown): Promise<ApiError> {
  const { error, retryAfterMs } = (answer ?? {}) as { error?: unknown; retryAfterMs?: number };
  const told =
    typeof error === 'string'
      ? await import('./refusals').then(({ inOwnWords }) => inOwnWords(error)).catch(() => error)
      : headers.get('Content-Type')?.startsWith('text/plain') && text;
  const Kind = status > 501 && typeof error !== 'string' ? Unreached : ApiError;
  return new Kind(told || t(ownTexts.refusedBefore, String(status)), status, retryAfterMs);
}

/** For what the browser itself asks for: it would show a refusal in place of the page. */
async function checked(address: string): Promise<string> {
  const enough = new AbortController();
  const response = await reached(address, { signal: enough.signal });
  if (!response.ok) {
    const text = await response.text().catch(lose());
    throw await refusal(response, text, parsed(text));
  }
  enough.abort();
  return address;
}

/** Gives a file to the person. */
export async function download(address: string): Promise<void> {
  const link = document.createElement('a');
  link.href = await checked(address);
  link.download = '';
  link.click();
}

/** Up to an entry, or all of a session whose own folder is gone into another one. */
export type ForkOptions = { entryId?: string } | { cwd: string };

/** Null where a path leads nowhere. */
const found = <T>(path: string) =>
  request<T>('GET', path).catch((error: unknown) => {
    if (error instanceof ApiError && error.status === 404) return null;
    throw error;
  });

const part = encodeURIComponent;
const agent = (id: string) => `/api/agent/${part(id)}`;
// The second slash names the topmost folder.
const file = (path: string) => '/api/files/' + path.split('/').map(part).join('/');
const session = (id: string) => `/api/sessions/${part(id)}`;

export const api = {
  folders: (path: string) => request<FolderListing>('GET', `/api/cwd/browse?showHidden=false&path=${part(path)}`),
  /** Returns its path. */
  makeFolderIn: (path: string, name: string) =>
    request<{ path: string }>('POST', '/api/cwd/browse', { path, name }).then((answer) => answer.path),
  validateFolder: (cwd: string) =>
    insist(() =>
      request<Pick<SessionInfo, 'cwd' | 'projectRoot' | 'rootIsGitFolder'>>('POST', '/api/cwd/validate', { cwd }),
    ),

  // Whoever isn't logged in can't ask whether the server is there, and nothing of theirs is kept.
  login: (password: string) => insist(() => requestOnce<unknown>('POST', '/api/web-auth', { password })),
  logout: () => insist(() => requestOnce<unknown>('DELETE', '/api/web-auth')),
  access: () => ask<Access>('/api/web-auth'),
  /** Leads to the login if need be. */
  isThere: () => requestOnce<{ uptimeMs: number }>('GET', '/api/health'),

  newSession: (body: { cwd: string; backend: Backend; provider?: string; modelId?: string; thinkingLevel?: string }) =>
    request<NewSession>('POST', '/api/agent/new', { ...body, type: 'ensure_session' }),
  backend: (id: string) =>
    request<{ backend: Backend }>('GET', `${agent(id)}?systemPrompt=0`).then((answer) => answer.backend),
  /** Keeps an agent awake, wakes none, and tells how it stands. */
  renewLease: (id: string) =>
    requestOnce<{ state?: AgentState }>('POST', `${agent(id)}/lease`).then(({ state }) => state),
  command: async <T>(id: string, command: { type: string; [key: string]: unknown }): Promise<T> => {
    const ask = command.type.startsWith('get_') ? requestOnce : request;
    const answer = ask<{ data: T }>('POST', agent(id), command).catch((error: unknown) => {
      // Pages read a conversation anew when the server is back: they show what has become of it.
      throw isUnanswered(error) && !(error instanceof TooLarge) ? new Unanswered(t('unreachable')) : error;
    });
    return (await answer).data;
  },

  /** An address, for a download. */
  wholeOutput: (id: string, path: string) => `${agent(id)}/bash-output?download=1&path=${part(path)}`,

  running: () => request<RunningSessions>('GET', '/api/agent/running'),
  sessions: () => request<{ sessions: SessionInfo[] }>('GET', '/api/sessions?details=1'),
  context: (id: string, { leafId, before, tail = 50 }: { leafId?: string | null; before?: string; tail?: number } = {}) =>
    request<{ context: SessionContext }>(
      'GET',
      `${session(id)}/context?tail=${tail}&deferThinking=1&deferMedia=1` +
        (leafId ? `&leafId=${part(leafId)}` : '') +
        (before ? `&before=${part(before)}` : ''),
    ).then((answer) => answer.context),
  tree: (id: string) => request<{ tree: TreeNode[] }>('GET', `${session(id)}?tree=summary&tail=1&deferThinking=1`),
  entry: (id: string, entry: string) =>
    request<{ entry: { parentId: string | null } }>('GET', `${session(id)}/entries/${part(entry)}`).then(
      (answer) => answer.entry,
    ),
  /** When entries after that one were written down. */
  times: (id: string, after: string, limit: number) =>
    request<{ entries: EntryTime[] }>(
      'GET',
      `${session(id)}/entries?previewChars=1&limit=${limit}&after=${part(after)}`,
    ).then((answer) => answer.entries),
  thinking: (id: string, entry: string, blockIndex: number) =>
    request<{ thinking: string }>(
      'GET',
      `${session(id)}/entries/${part(entry)}/thinking?blockIndex=${blockIndex}`,
    ).then((answer) => answer.thinking),
  rename: (id: string, name: string) => request<unknown>('PATCH', session(id), { name }),
  /** What was said in it. */
  sessionText: (id: string) =>
    request<{ markdown: string }>('GET', `${session(id)}/reference`).then((answer) => answer.markdown),
  nameByItself: (id: string) => request<{ title: string }>('POST', `${session(id)}/auto-name`),
  fork: (id: string, from: ForkOptions) => request<{ sessionId: string }>('POST', `${session(id)}/fork`, from),
  search: (text: string, signal: AbortSignal) =>
    ask<{ results: SearchHit[]; truncated: boolean }>(`/api/sessions/search?q=${part(text)}`, signal),
  fileNames: (cwd: string) =>
    request<{ files: string[]; truncated: boolean }>('GET', `/api/file-index?cwd=${part(cwd)}`),
  findFiles: (cwd: string, text: string, signal: AbortSignal) =>
    ask<{ matches: { path: string }[] }>(`/api/file-index?cwd=${part(cwd)}&q=${part(text)}`, signal).then((answer) =>
      answer.matches.map(({ path }) => path),
    ),
  arrangement: () =>
    request<{ state: Arrangement }>('GET', '/api/sessions/ui-state').then((answer) => answer.state),
  arrange: (action: string, members: object) =>
    inTurn('/api/sessions/ui-state', () =>
      request<{ state: Arrangement }>('POST', '/api/sessions/ui-state', { action, ...members }),
    ).then((answer) => answer.state),
  deleteSession: (id: string) => request<unknown>('DELETE', session(id)),

  gitStatus: (cwd: string) => request<GitStatus>('GET', `/api/git/status?stats=1&cwd=${part(cwd)}`),
  gitDiff: (cwd: string, { filePath, originalPath, status }: GitFile, ignoresBlanks: boolean) =>
    request<GitDiff>(
      'GET',
      `/api/git/diff?cwd=${part(cwd)}&path=${part(filePath)}` +
        (originalPath ? `&oldPath=${part(originalPath)}` : '') +
        // The last commit may have another file of this name.
        (status === 'untracked' ? '&scope=unstaged' : '') +
        (ignoresBlanks ? '&whitespace=ignore' : ''),
    ),
  untracked: (cwd: string, path: string) =>
    request<{ files: GitFile[] }>('GET', `/api/git/untracked?cwd=${part(cwd)}&path=${part(path)}`).then(
      (answer) => answer.files,
    ),
  repositoriesBelow: (root: string) =>
    request<{ repos: { path: string; relativePath: string }[] }>('GET', `/api/git/repos?root=${part(root)}`).then(
      (answer) => answer.repos,
    ),
  worktrees: (cwd: string) =>
    request<{ worktrees: Worktree[]; refusal?: string }>('GET', `/api/worktrees?cwd=${part(cwd)}`),
  addWorktree: (cwd: string, branch: string) =>
    request<{ path: string }>('POST', '/api/worktrees', { cwd, branch }),
  removeWorktree: (cwd: string, path: string, force: boolean) =>
    request<unknown>('DELETE', '/api/worktrees', { cwd, path, force }),
  gitHistory: (cwd: string, limit: number, skip: number) =>
    request<{ commits: GitCommit[] }>('GET', `/api/git/history?cwd=${part(cwd)}&limit=${limit}&skip=${skip}`).then(
      (answer) => answer.commits,
    ),
  gitCommit: (cwd: string, sha: string) =>
    request<GitCommitDetails>('GET', `/api/git/commit?cwd=${part(cwd)}&sha=${sha}`),
  commitDiff: (cwd: string, sha: string, path: string, oldPath?: string | null, ignoresBlanks = false) =>
    request<{ patch: string; truncated?: boolean }>(
      'GET',
      `/api/git/commit-diff?cwd=${part(cwd)}&sha=${sha}&path=${part(path)}` +
        (oldPath ? `&oldPath=${part(oldPath)}` : '') +
        (ignoresBlanks ? '&whitespace=ignore' : ''),
    ),
  /** An address of a picture, as it was in a version of the repository. */
  oldPicture: (cwd: string, rev: string, path: string) =>
    `/api/git/commit-blob?cwd=${part(cwd)}&rev=${rev}&path=${part(path)}`,

  editableText: async (path: string): Promise<EditableText> => {
    const text = await request<EditableText>('GET', `${file(path)}?type=edit`);
    // One that is gone can't be opened either. Of those outside of all projects nobody tells more.
    const isGone = text.reason === 'access' && !(await found(`${file(path)}?type=meta`).catch(() => true));
    return isGone ? { ...text, reason: 'missing' } : text;
  },
  /** What stands from that byte on, of any file that has text. */
  textPage: (path: string, offset: number) =>
    request<TextPage>('GET', `${file(path)}?type=read&offset=${offset}`),
  /** A file that belongs to no open project is saved only when the person has agreed. */
  saveText: (path: string, text: string, base: string, isAgreed: boolean) =>
    request<{ sha256: string }>('POST', `${file(path)}?type=write${isAgreed ? '&confirmExternal=1' : ''}`, { text, base }),
  /** With the id of one that there is, it is that one. */
  openTerminal: (id: string, cwd: string) => request<{ shell: string }>('POST', '/api/terminal?shell', { id, cwd }),
  findTerminal: (id: string) => found<{ shell: string }>(`/api/terminal/${id}?shell`),
  closeTerminal: (id: string) => request<unknown>('DELETE', `/api/terminal/${id}`),

  /** Without what tools leave behind, such as node_modules, unless all is wanted. */
  listFolder: (path: string, all: boolean) =>
    request<{ entries: FileEntry[] }>('GET', `${file(path)}?type=list&hidden=${all ? 1 : 0}`).then(
      (answer) => answer.entries,
    ),
  makeFolder: (path: string, name: string) => request<unknown>('POST', `${file(path)}?type=mkdir`, { name }),
  renameFile: (path: string, name: string) => request<unknown>('POST', `${file(path)}?type=rename`, { name }),
  moveFile: (path: string, destination: string) =>
    request<unknown>('POST', `${file(path)}?type=move`, { destination }),
  deleteFile: (path: string) => request<unknown>('DELETE', file(path)),
  /** Lets a link of the project lead out of it. */
  allowLink: (path: string) => request<unknown>('POST', `${file(path)}?type=allow-link`, { target: path }),
  checkUpload: (folder: string, uploads: readonly { path: string }[]) =>
    request<{ conflicts: string[] }>('POST', `${file(folder)}?type=upload-check`, {
      paths: uploads.map(({ path }) => path),
    }),
  /** Returns what went wrong. */
  upload: (folder: string, uploads: readonly { path: string; file: File }[], conflict: 'replace' | 'skip' | 'error') => {
    const form = new FormData();
    for (const { path, file } of uploads) {
      form.append('paths', path);
      form.append('files', file);
    }
    return request<{ errors: { name: string; error: string }[] }>(
      'POST',
      `${file(folder)}?type=upload&conflict=${conflict}`,
      form,
    ).then(({ errors }) => errors.map(({ name, error }) => `${name}: ${error}`));
  },
  download: (path: string) => download(`${file(path)}?type=download`),
  /** Tells apart what a file holds and what it held before. */
  fileVersion: (path: string) =>
    request<{ size: number; mtime: string }>('GET', `${file(path)}?type=meta`).then(({ size, mtime }) => `${size}:${mtime}`),
  /** An address of a document as a page. Fails with the reason where there is none, which a frame wouldn't show. */
  documentPage: (path: string, version: string) => checked(`${file(path)}?type=preview&version=${part(version)}`),
  /** An address of what the file holds. */
  fileBytes: (path: string) => `${file(path)}?type=read`,

  /** Whether this browser runs where the server does. */
  isAtServer: () => request<{ supported: boolean }>('GET', '/api/open-in-explorer').then((answer) => answer.supported),
  showInFolder: (path: string) => request<unknown>('POST', '/api/open-in-explorer', { path }),

  skills: (cwd: string) => request<Skills>('GET', `/api/skills?cwd=${part(cwd)}`),

  /** Of the skill itself, or of a document that it names in its folder. */
  skillText: (cwd: string, filePath: string, document = '') =>
    request<{ content: string }>(
      'GET',
      `/api/skills/content?cwd=${part(cwd)}&filePath=${part(filePath)}${document && `&document=${part(document)}`}`,
    ).then((answer) => answer.content.replace(/^---\n[^]*?\n---\n/, '')),
  switchSkill: (filePath: string, disableModelInvocation: boolean) =>
    request<{ results: { error?: string }[] }>('PATCH', '/api/skills', { filePath, disableModelInvocation }).then(
      ({ results }) => {
        if (results[0]?.error) throw new Error(results[0].error);
      },
    ),
  findSkills: (query: string) =>
    request<{ results: SkillHit[] }>('POST', '/api/skills/search', { query }).then((answer) => answer.results),
  installSkill: (cwd: string, source: string, scope: string) =>
    request<{ kept?: string }>('POST', '/api/skills/install', { cwd, package: source, scope }),
  skillUpdates: (cwd: string) =>
    request<{ updates: { package: string; state: string; message?: string }[] }>('POST', '/api/skills/check', {
      cwd,
    }).then((answer) => answer.updates),
  updateSkill: (cwd: string, source: string, scope: string) =>
    request<{ kept?: string }>('POST', '/api/skills/update', { cwd, package: source, scope }),

  packages: (cwd: string) =>
    request<{ packages: Package[] }>('GET', `/api/plugins?cwd=${part(cwd)}`).then((answer) => answer.packages),
  changePackages: (cwd: string, change: object) =>
    request<{ packages: Package[] }>('POST', '/api/plugins', { cwd, ...change }).then((answer) => answer.packages),
  packageUpdates: (cwd: string) =>
    request<{ updates: PackageUpdate[] }>('POST', '/api/plugins/check', { cwd }).then((answer) => answer.updates),

  models: () => request<Models>('GET', '/api/models?ownAgent=1'),
  setDefaultLevel: (thinkingLevel: string) => request<unknown>('PUT', '/api/models/default', { thinkingLevel }),
  enabledModels: () => request<EnabledModels>('GET', '/api/models/enabled'),
  enableModels: (refs: string[], enabled: boolean) =>
    request<EnabledModels>('PUT', '/api/models/enabled', { op: 'models', refs, enabled }),
  enableProvider: (provider: string) =>
    request<EnabledModels>('PUT', '/api/models/enabled', { op: 'resync', fullyEnabled: [provider] }),
  setDefaultModel: (provider: string, modelId: string) =>
    request<unknown>('PUT', '/api/models/default', { provider, modelId }),
  modelsConfig: () => request<ModelsConfig>('GET', '/api/models-config'),
  saveModelsConfig: (config: ModelsConfig) => request<unknown>('PUT', '/api/models-config', config),
  providerUsage: (providerId: string) => request<ProviderUsage>('POST', '/api/provider-usage/query', { providerId }),
  /** Asks the provider which models it has now, or else the public catalogue. */
  renewModels: (provider: string) =>
    request<{ completed: boolean; changed: boolean }>('POST', '/api/models/refresh', { provider, only: true }),
  discoverModels: (providerName: string, provider: CustomProvider) =>
    request<{ listing: unknown }>('POST', '/api/models-config/discover', { providerName, provider }),
  /** What is publicly known of a model by that name. */
  modelFacts: (id: string, provider: string, baseUrl: string) =>
    request<{ recommendation: { preset: Partial<CustomModel> } }>(
      'GET',
      `/api/models-config/catalog?limit=1&q=${part(id)}&provider=${part(provider)}&baseUrl=${part(baseUrl)}`,
    ).then((answer) => answer.recommendation.preset),
  testModel: (providerName: string, provider: CustomProvider, id: string) =>
    request<ConnectionTest>('POST', '/api/models-config/test', { providerName, provider, model: { id }, withTool: true }),

  queueModes: () => request<QueueModes>('GET', '/api/queue-modes'),
  setQueueModes: (modes: Partial<QueueModes>) => request<QueueModes>('PUT', '/api/queue-modes', modes),
  notices: () => request<Notices>('GET', '/api/notices'),
  setNotices: (notices: Partial<Notices>) => request<Notices>('PUT', '/api/notices', notices),
  tools: () => request<ToolSettings>('GET', '/api/tools/settings'),
  setTools: (builtinTools: string[]) => request<ToolSettings>('PUT', '/api/tools/settings', { builtinTools }),
  proxy: () => request<ProxyStatus>('GET', '/api/http-proxy'),
  setProxy: (address: string) =>
    request<ProxyStatus>(
      'PUT',
      '/api/http-proxy',
      address ? { enabled: true, httpProxy: address } : { enabled: false },
    ),
  trust: (cwd: string) => request<ProjectTrust>('GET', `/api/project-trust?cwd=${part(cwd)}`),
  setTrust: (cwd: string, trusted: boolean) =>
    inTurn('/api/project-trust', () => request<ProjectTrust>('POST', '/api/project-trust', { cwd, trusted })),

  providers: () => request<{
      providers: Account[];
      apiKeyProviders: KeyProvider[];
      /** By id. */
      providerNames: Record<string, string>;
      /** By provider: a variable for corvid, or the program "nimbo". */
      missingForSignIn: Record<string, string>;
    }>('GET', '/api/auth/providers?missingForSignIn=1'),
  answerSignIn: (provider: string, token: string, code: string) =>
    request<unknown>('POST', `/api/auth/login/${part(provider)}`, { token, code }),
  signOut: (provider: string) => request<unknown>('POST', `/api/auth/logout/${part(provider)}`),

  mcpServers: (cwd: string) =>
    request<{ servers: McpServer[] }>('GET', '/api/mcp' + (cwd && `?cwd=${part(cwd)}`)).then(
      (answer) => answer.servers,
    ),
  changeMcp: (cwd: string, change: object) =>
    inTurn('/api/mcp', () =>
      request<{ servers: McpServer[] }>('POST', '/api/mcp', { ...(cwd && { cwd }), ...change }),
    ).then((answer) => answer.servers),
  testMcp: (cwd: string, { name, scope }: Pick<McpServer, 'name' | 'scope'>) =>
    request<{ result: McpTest }>('POST', '/api/mcp/test', { name, scope, ...(cwd && { cwd }) }).then(
      (answer) => answer.result,
    ),
  startMcpSignIn: (cwd: string, { name, scope }: McpServer) =>
    request<McpSignIn>('POST', '/api/mcp/sign-in', { name, scope, ...(cwd && { cwd }) }),
  mcpSignIn: (id: string) => request<McpSignIn>('GET', `/api/mcp/sign-in/${part(id)}`),
  finishMcpSignIn: (id: string, redirectUrl: string) =>
    request<McpSignIn>('POST', `/api/mcp/sign-in/${part(id)}`, { redirectUrl }),

  subagentSettings: () => request<SubagentSettings>('GET', '/api/subagents/settings'),
  setSubagents: (settings: Partial<SubagentSettings>) =>
    request<SubagentSettings>('PUT', '/api/subagents/settings', settings),
  subagentKinds: (cwd: string) =>
    request<{ profiles: SubagentKind[] }>('GET', `/api/subagents/profiles?cwd=${part(cwd)}`).then(
      (answer) => answer.profiles,
    ),
  saveSubagentKind: (cwd: string, scope: 'global' | 'project', profile: object) =>
    request<unknown>('POST', '/api/subagents/profiles', { cwd, scope, profile }),
  switchSubagentKind: (cwd: string, { scope, name }: SubagentKind, enabled: boolean) =>
    request<unknown>('PATCH', '/api/subagents/profiles', { cwd, scope, name, enabled }),
  deleteSubagentKind: (cwd: string, { scope, name }: SubagentKind) =>
    request<unknown>('DELETE', '/api/subagents/profiles', { cwd, scope, name }),

  appUpdate: () => request<AppUpdate>('GET', '/api/app-update'),

  saveKey: (provider: string, apiKey: string) =>
    request<unknown>('POST', `/api/auth/api-key/${part(provider)}`, { apiKey }),
  removeKey: (provider: string) => request<unknown>('DELETE', `/api/auth/api-key/${part(provider)}`),
};
