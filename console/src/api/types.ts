// What the server answers and sends, written once.

/** Whether a password is set, and whether this browser may pass. */
export interface Access {
  enabled: boolean;
  authenticated: boolean;
  /** None is set, and other machines can reach the server. */
  exposed?: boolean;
}

export interface TextBlock {
  type: 'text';
  text: string;
}
export interface ThinkingBlock {
  type: 'thinking';
  thinking: string;
  /** The text was cut: the whole is fetched when opened. */
  deferred?: boolean;
}
export interface ImageBlock {
  type: 'image';
  data?: string;
  mimeType?: string;
  source?: { type: string; data?: string; media_type?: string; url?: string };
}
export interface ToolCallBlock {
  type: 'toolCall';
  id: string;
  name: string;
  arguments: Record<string, unknown>;
}
export type Block = TextBlock | ThinkingBlock | ImageBlock | ToolCallBlock;

export interface Usage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  cost?: { total?: number };
}

/** What a reply cost beside its tokens, for those who want to know. */
export type TranscriptNotice =
  | { kind: 'cache_miss'; missedTokens: number; missedCost: number; modelChanged?: boolean; idleMinutes?: number }
  | { kind: 'cache_warm'; cost: number; note?: string }
  | { kind: 'summary_cost'; tokens: number; cost: number }
  | { kind: 'reasoning_dropped'; provider: string; count: number; reasons?: string[] };

export interface Message {
  role: string;
  content?: string | Block[];
  timestamp?: number;
  /** Who was asked. */
  provider?: string;
  model?: string;
  stopReason?: string;
  errorMessage?: string;
  usage?: Usage;
  toolCallId?: string;
  toolName?: string;
  details?: unknown;
  isError?: boolean;
  /** Of a command that the person ran. */
  command?: string;
  output?: string;
  exitCode?: number | null;
  /** Where all of it is kept when `output` is only its end. */
  fullOutputPath?: string;
  /** Of a note that is no one's message: what it tells of. */
  customType?: string;
  display?: boolean;
  transcriptNotices?: TranscriptNotice[];
}

export interface ToolResult {
  content: Block[];
  details?: unknown;
}

/** Asked by an extension of the external engine, which waits for the answer. */
export interface Question {
  id: string;
  method: string;
  title?: string;
  message?: string;
  options?: string[];
  placeholder?: string;
  /** What the answer begins with. */
  value?: string;
}

/** What stands at a place in a message now, or how a text there goes on behind a length. */
export type Change =
  | [place: (string | number)[], value: unknown]
  | [place: (string | number)[], length: number, text: string];

export type AgentEvent =
  | { type: 'connected'; isStreaming: boolean }
  | { type: 'resync'; reason?: string }
  | { type: 'agent_start'; run: number }
  | { type: 'agent_end' }
  | { type: 'message_start'; message: Message }
  | { type: 'message_update'; message: Message | null; assistantMessageEvent: { type: string } }
  | { type: 'message_end'; message: Message; transcriptNotices?: TranscriptNotice[] }
  | { type: 'user_message_entry'; entryId: string; message: Message }
  | { type: 'tool_execution_start'; toolCallId: string; toolName: string; args: Record<string, unknown> }
  | { type: 'tool_execution_update'; toolCallId: string; partialResult: ToolResult }
  | { type: 'tool_execution_end'; toolCallId: string; result: ToolResult; isError: boolean }
  | { type: 'retry_scheduled'; attempt: number; maxRetries: number; delayMs: number; errorMessage: string }
  | ({ type: 'mcp_servers' } & McpStanding)
  | { type: 'compaction'; active: boolean }
  | { type: 'queue_update'; steering: string[]; followUp: string[] }
  | { type: 'prompt_error'; errorMessage: string }
  | { type: 'agent_settled' | 'prompt_done'; aborted: boolean }
  | { type: 'session_info_changed'; name: string }
  | ({ type: 'extension_ui_request' } & Question)
  | { type: 'extension_ui_closed'; id: string }
  | { type: 'session_shutdown' };

/** Who runs a session: the external engine program, or corvid itself. */
export type Backend = 'rpc' | 'quick';

export interface ModelName {
  provider: string;
  id: string;
}

export interface AgentState {
  /** The number of the run under way, or of the next one. */
  run: number;
  backend: Backend;
  isStreaming: boolean;
  sessionName: string | null;
  model: ModelName | null;
  thinkingLevel: string;
  queuedMessages: { steering: string[]; followUp: string[] };
  /** There while there are other tools or instructions than the agent's own. */
  equipmentChangedAt?: number;
  contextUsage: { percent: number | null; contextWindow: number; tokens: number | null };
}

export interface NewSession {
  sessionId: string;
  model: ModelName | null;
}

export interface SessionContext {
  messages: Message[];
  entryIds: string[];
  oldestEntryId: string | null;
  hasMore: boolean;
}

export interface EntryTime {
  id: string;
  timestamp: string;
}

/** An entry where the conversation branches, or a branch ends. What leads to it is folded into it. */
export interface TreeNode {
  entry: { id: string };
  children: TreeNode[];
  compressedEntryIds?: string[];
  branchPreview?: { role?: string; text: string };
}

export interface SessionTool {
  name: string;
  description: string;
  active: boolean;
}

export interface SessionInfo {
  id: string;
  cwd: string;
  name?: string;
  created: string;
  modified: string;
  firstMessage: string;
  projectRoot?: string;
  projectKey?: string;
  branch?: string;
  isWorktree?: boolean;
  /** `projectRoot` belongs to git: all of the project's checkouts are worktrees. */
  rootIsGitFolder?: boolean;
  parentSessionId?: string;
  relation?: { kind: string; parent_session_id?: string; description?: string; status?: string };
}

/** What changes often, and whether the rest has changed. */
export interface RunningSessions {
  runningSessionIds: string[];
  awaitingInputSessionIds: string[];
  sessionListVersion: number;
  sessionUiStateRevision: number;
}

export interface SearchHit {
  session: SessionInfo;
  entryId?: string;
  titleMatch: boolean;
  before: string;
  match: string;
  after: string;
  /** No blank stands between them: it was found inside a word. */
  touchesBefore?: true;
  touchesAfter?: true;
}

export interface GitFile {
  filePath: string;
  status: 'untracked' | 'conflict' | 'deleted' | 'renamed' | 'added' | 'modified';
  /** One letter for it. */
  code: string;
  indexStatus: string;
  worktreeStatus: string;
  originalPath?: string;
  kind: 'file' | 'directory';
}

export interface GitStatus {
  isGitRepository: boolean;
  /** What git says when it doesn't open the repository that is there. */
  refusal?: string;
  repositoryRoot: string | null;
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  files: GitFile[];
  filesTruncated: boolean;
  untrackedTruncated: boolean;
  /** Of all files that git knows: new ones don't count. */
  additions: number;
  deletions: number;
}

export interface GitDiff {
  kind: 'text' | 'binary' | 'no_changes' | 'too_large' | 'unsupported' | 'directory';
  patch?: string;
  additions: number;
  deletions: number;
  /** The patch isn't whole. */
  truncated: boolean;
}

export interface Worktree {
  path: string;
  branch: string | null;
  isMain: boolean;
  /** It has no files, only what the others share. */
  bare: boolean;
}

export interface GitCommit {
  sha: string;
  shortSha: string;
  author: string;
  date: string;
  subject: string;
  refs: string[];
}

export interface GitCommitFile {
  path: string;
  oldPath: string | null;
  status: 'added' | 'deleted' | 'renamed' | 'copied' | 'modified';
  additions: number;
  deletions: number;
  binary: boolean;
}

export interface GitCommitDetails extends GitCommit {
  body: string;
  files: GitCommitFile[];
}

export interface FileEntry {
  name: string;
  isDir: boolean;
}

/** A file's text with the line ends of editors. */
export interface EditableText {
  editable: boolean;
  /** Why it isn't. */
  reason?: 'missing' | 'symlink' | 'access' | 'size' | 'encoding' | 'binary';
  text?: string;
  /** Tells versions apart. */
  sha256?: string;
  mixedLineEndings?: boolean;
  /** It belongs to no open project. */
  external: boolean;
}

/** A piece of a file. */
export interface TextPage {
  content: string;
  /** Where the next one begins. */
  nextOffset: number;
  /** There is a next one. */
  truncated: boolean;
  binary: boolean;
  size: number;
}

/** How people have arranged the list of sessions. Projects go by their keys. */
export interface Arrangement {
  sessions: Record<string, SessionMarks>;
  projects: Record<string, { pinnedAt: number }>;
  projectOrder?: string[];
  projectNames?: Record<string, string>;
}

/** Milliseconds since 1970, where set. */
export interface SessionMarks {
  pinnedAt?: number;
  archivedAt?: number;
}

export interface Skill {
  name: string;
  description: string;
  filePath: string;
  /** Only people choose it. */
  disableModelInvocation: boolean;
  /** Where it came from, when it was installed here. */
  install?: { package: string; scope: string };
}

export interface Skills {
  skills: Skill[];
  /** Of files that are left out. */
  diagnostics: { path: string; message: string }[];
}

/** Of a search. */
export interface SkillHit {
  package: string;
  installs: string;
  url: string;
}

export interface Package {
  source: string;
  scope: 'user' | 'project';
  packageName: string | null;
  version: string | null;
  description: string | null;
  state: 'disabled' | 'loaded' | 'installed' | 'missing';
  disabled: boolean;
  /** Not of a folder, which is what it is. */
  canCheckForUpdates: boolean;
  counts: Record<string, number>;
}

export interface PackageUpdate {
  source: string;
  scope: Package['scope'];
  type: 'npm' | 'git';
  state: 'up-to-date' | 'update-available' | 'unsupported';
}

export interface Model {
  id: string;
  name: string;
  provider: string;
  providerName: string;
  input?: string[];
  contextWindow?: number;
}

/** A protocol that we don't speak, a login that isn't taken for a key, or no key. */
export type Obstacle = 'protocol' | 'login' | 'key';

export interface Models {
  modelList: Model[];
  defaultModel: { provider: string; modelId: string } | null;
  defaultThinkingLevel: string;
  thinkingLevels: Record<string, string[]>;
  /** How much some models think in new sessions, by "provider/id". */
  thinkingLevelPins: Record<string, string>;
  /** Only some of the models are offered. */
  isScoped: boolean;
  ownAgent?: {
    /** Why our own agent can't ask a model, though the external engine may. */
    outOfReach?: Record<string, Obstacle>;
    /** The settings name no model to begin with. */
    isOpen?: boolean;
    beginsWith?: { provider: string; modelId: string };
  };
}

export interface EnabledModels {
  allEnabled: boolean;
  enabledTotal: number;
  availableTotal: number;
  providers: {
    id: string;
    name: string;
    enabledCount: number;
    models: { id: string; name: string; ref: string; enabled: boolean }[];
  }[];
}

/** What a provider says is left. */
export interface ProviderUsage {
  message?: string;
  report?: { buckets: UsageAmount[]; metrics: UsageAmount[] };
}
/** A sum of money, a share of a plan, or a number whose meaning only its name tells. */
export interface UsageAmount {
  id: string;
  label: string;
  remaining?: number | null;
  value?: number;
  unit?: 'currency' | 'percent';
  currency?: string;
  /** Seconds since 1970. */
  resetsAt?: number;
}

export type QueueMode = 'one-at-a-time' | 'all';
export interface QueueModes {
  steeringMode: QueueMode;
  followUpMode: QueueMode;
}

export interface Notices {
  cacheMisses: boolean;
  cacheWarming: boolean;
  compactionCosts: boolean;
  reasoningDrops: boolean;
}

export interface ToolSettings {
  builtinTools: string[];
}

export interface ProxyStatus {
  enabled: boolean;
  displayAddress?: string;
  sources: { http: string; https: string };
}

export interface ProjectTrust {
  requiresTrust: boolean;
  trusted: boolean;
  decision: boolean | null;
  mcpServers: { name: string; enabled: boolean }[];
}

/** What a sign-in tells, and asks when it has a token. */
export interface SignInEvent {
  type: 'auth' | 'device_code' | 'progress' | 'prompt_request' | 'select_request' | 'success' | 'error' | 'cancelled';
  message?: string;
  token?: string;
  url?: string;
  instructions?: string | null;
  placeholder?: string;
  options?: (string | { id?: string; label?: string })[];
  userCode?: string;
  verificationUri?: string;
  expiresInSeconds?: number;
}

export interface Account {
  id: string;
  name: string;
  loggedIn: boolean;
}

export interface McpServer {
  name: string;
  scope: 'global' | 'project';
  enabled: boolean;
  command?: string;
  args: string[];
  url?: string;
  /** A login is stored and sent. */
  usesOAuth: boolean;
}

/** The servers that an agent waits for, and those that it has to do without. */
export interface McpStanding {
  connecting: string[];
  failed: string[];
}

export interface McpTest {
  state: 'connected' | 'failed';
  error?: string;
  tools: { name: string; description: string | null }[];
}

export interface McpSignIn {
  flowId: string;
  phase: 'authorize' | 'done' | 'cancelled';
  authorizationUrl?: string;
}

export interface SubagentSettings {
  enabled: boolean;
  maxConcurrent: number;
}

/** What a sub-agent of this kind is told, and gets to work with. There is more, which is kept as it is. */
export interface SubagentKind {
  name: string;
  displayName: string;
  description: string;
  systemPrompt: string;
  tools: string[];
  loadSkills: boolean;
  mcp: 'off' | 'on';
  thinking?: string;
  maxTurns?: number;
  runInBackground: boolean;
  enabled: boolean;
  scope: 'builtin' | 'global' | 'workspace' | 'project';
}

export interface AppUpdate {
  latestVersion: string;
  updateAvailable: boolean;
  releaseUrl: string;
}

export interface KeyProvider {
  id: string;
  displayName: string;
  configured: boolean;
  modelCount: number;
  unresolved?: boolean;
  source?: 'stored' | 'environment';
}

export interface CustomModel {
  id: string;
  name?: string;
  contextWindow?: number | null;
  input?: string[];
  reasoning?: boolean;
}

export interface CustomProvider {
  name?: string;
  baseUrl?: string;
  api?: string;
  apiKey?: string;
  models?: CustomModel[];
}

export interface ModelsConfig {
  /** Written by hand as well. */
  providers?: Record<string, CustomProvider | null>;
}

export interface ConnectionTest {
  ok: boolean;
  error?: string;
  status?: number;
  responseText?: string;
  /** It answers, but not where it is offered a tool. */
  refusesTools?: boolean;
}

export interface FolderListing {
  path: string;
  parentPath: string | null;
  directories: { name: string; path: string }[];
}
