// Every request to the server, with its answer's type.
import type {
  AgentState,
  ConnectionTest,
  CustomProvider,
  FolderListing,
  KeyProvider,
  Models,
  ModelsConfig,
  NewSession,
  SessionContext,
  SessionList,
} from './types';
import { t } from '../stores/preferences.svelte';

export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
  /** This server doesn't have that part yet. */
  get isNotBuilt(): boolean {
    return this.status === 501;
  }
}

/** The words to show for a failure. */
export function words(error: unknown): string {
  if (error instanceof ApiError && error.isNotBuilt) return t('notBuilt');
  return error instanceof Error ? error.message : String(error);
}

async function request<T>(method: string, path: string, body?: unknown): Promise<T> {
  const response = await fetch(path, {
    method,
    ...(body === undefined ? {} : { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  });
  const text = await response.text();
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    answer = undefined;
  }
  if (response.ok && answer !== undefined) return answer as T;
  if (response.status === 401 && path !== '/api/web-auth') {
    location.assign('/login?next=' + encodeURIComponent(location.pathname + location.search));
  }
  const error = (answer as { error?: unknown } | undefined)?.error;
  throw new ApiError(typeof error === 'string' ? error : text || `HTTP ${response.status}`, response.status);
}

const part = encodeURIComponent;
const agent = (id: string) => `/api/agent/${part(id)}`;
const session = (id: string) => `/api/sessions/${part(id)}`;

export const api = {
  home: () => request<{ home: string }>('GET', '/api/home'),
  folders: (path: string) =>
    request<FolderListing>('GET', `/api/cwd/browse?showHidden=false&path=${part(path)}`),
  validateFolder: (cwd: string) => request<{ cwd: string }>('POST', '/api/cwd/validate', { cwd }),

  login: (password: string) => request<unknown>('POST', '/api/web-auth', { password }),

  newSession: (body: { cwd: string; provider?: string; modelId?: string; thinkingLevel?: string }) =>
    request<NewSession>('POST', '/api/agent/new', { ...body, type: 'ensure_session', backend: 'quick' }),
  agentState: (id: string) =>
    request<{ running: boolean; state?: AgentState }>('GET', `${agent(id)}?systemPrompt=0`),
  command: <T>(id: string, command: { type: string; [key: string]: unknown }) =>
    request<{ data: T }>('POST', agent(id), command).then((answer) => answer.data),

  sessions: () => request<SessionList>('GET', '/api/sessions?details=1'),
  context: (id: string, before?: string) =>
    request<{ context: SessionContext }>(
      'GET',
      `${session(id)}/context?tail=50&deferThinking=1&deferMedia=1${before ? `&before=${part(before)}` : ''}`,
    ).then((answer) => answer.context),
  thinking: (id: string, entry: string, blockIndex: number) =>
    request<{ thinking: string }>('GET', `${session(id)}/entries/${part(entry)}/thinking?blockIndex=${blockIndex}`).then(
      (answer) => answer.thinking,
    ),
  rename: (id: string, name: string) => request<unknown>('PATCH', session(id), { name }),
  deleteSession: (id: string) => request<unknown>('DELETE', session(id)),

  models: () => request<Models>('GET', '/api/models'),
  setDefaultModel: (provider: string, modelId: string) =>
    request<unknown>('PUT', '/api/models/default', { provider, modelId }),
  modelsConfig: () => request<ModelsConfig>('GET', '/api/models-config'),
  saveModelsConfig: (config: ModelsConfig) => request<unknown>('PUT', '/api/models-config', config),
  discoverModels: (providerName: string, provider: CustomProvider) =>
    request<{ listing: unknown }>('POST', '/api/models-config/discover', { providerName, provider }),
  testModel: (providerName: string, provider: CustomProvider, id: string) =>
    request<ConnectionTest>('POST', '/api/models-config/test', { providerName, provider, model: { id } }),

  keyProviders: () =>
    request<{ apiKeyProviders: KeyProvider[] }>('GET', '/api/auth/providers').then((answer) => answer.apiKeyProviders),
  saveKey: (provider: string, apiKey: string) =>
    request<unknown>('POST', `/api/auth/api-key/${part(provider)}`, { apiKey }),
  removeKey: (provider: string) => request<unknown>('DELETE', `/api/auth/api-key/${part(provider)}`),
};
