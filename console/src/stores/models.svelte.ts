// The models that can be used now, and the one chosen for the next session.
import { api } from '../api/client';
import { Newest } from '../api/newest';
import type { Backend, Model, Models, Obstacle } from '../api/types';
import { whenBack } from '../back';
import { keep, preferences } from './preferences.svelte';

export const modelKey = (model: { provider: string; id: string }) => `${model.provider}:${model.id}`;

/** How long a model may think, from the least on. */
export const thinkingLevels = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

class ModelStore {
  answer = $state.raw<Models | null>(null);
  failure = $state.raw<unknown>(null);
  /** What somebody chose last in this browser. */
  private last = $state(localStorage.getItem('corvid-model') ?? '');
  private first: Promise<void> | undefined;
  private readonly newest = new Newest();

  constructor() {
    whenBack(() => void (this.first && this.refresh()));
  }

  get list(): Model[] {
    return this.answer?.modelList ?? [];
  }
  /** Those that answer there: our own agent can't ask all that the external engine can. */
  of(backend: Backend): Model[] {
    return backend === 'rpc' ? this.list : this.list.filter((model) => !this.obstacle(modelKey(model)));
  }
  /** What keeps our own agent from asking a model. */
  obstacle(key: string): Obstacle | undefined {
    return this.answer?.ownAgent?.outOfReach?.[key];
  }
  /** What keeps it from asking any of a provider's models. */
  obstacleOf(provider: string): Obstacle | undefined {
    const found = this.list.filter((model) => model.provider === provider).map((model) => this.obstacle(modelKey(model)));
    return found.includes(undefined) ? undefined : found[0];
  }
  /** Key of the model with which the next session begins, unless another one is chosen. */
  get usual(): string {
    const { defaultModel, ownAgent } = this.answer ?? {};
    const keyOf = (name?: { provider: string; modelId: string } | null) => (name ? `${name.provider}:${name.modelId}` : '');
    const [first, named] = [keyOf(ownAgent?.beginsWith), keyOf(defaultModel)];
    const wanted = ownAgent?.isOpen ? [this.last, first, named] : [named, first];
    const offered = new Set(this.of(preferences.backend).map(modelKey));
    return wanted.find((key) => offered.has(key)) ?? '';
  }

  /** Somebody has chosen it, for whatever. */
  remember(key: string): void {
    this.last = key;
    keep('corvid-model', key);
  }

  find(key: string): Model | undefined {
    return this.list.find((model) => modelKey(model) === key);
  }

  levels(key: string): string[] {
    return this.answer?.thinkingLevels[key] ?? [];
  }

  /** What a model is asked for when somebody wants that level: it may not go so far. */
  levelOf(key: string, wanted: string): string {
    const place = (level: string) => thinkingLevels.indexOf(level);
    const own = this.levels(key);
    return own.findLast((level) => place(level) <= place(wanted)) ?? own[0] ?? wanted;
  }

  /** Asks the first time only, and waits for that answer. */
  load(): Promise<void> {
    return this.first ?? this.refresh();
  }

  /**
   * After a provider was connected: its models are looked for if none are known, and they are wanted, unless some
   * were chosen before. Answers whether it has any.
   */
  async connect(provider: string): Promise<boolean> {
    const look = async () => {
      const { allEnabled, providers } = await api.enabledModels();
      return { allEnabled, known: providers.find(({ id }) => id === provider) };
    };
    try {
      let { allEnabled, known } = await look();
      if (!known && (await api.renewModels(provider)).changed) ({ allEnabled, known } = await look());
      if (!allEnabled && known?.enabledCount === 0) await api.enableProvider(provider);
      return known !== undefined;
    } finally {
      await this.refresh();
    }
  }

  refresh(): Promise<void> {
    const answer = this.ask();
    this.first ??= answer;
    return answer;
  }

  private async ask(): Promise<void> {
    const isNews = this.newest.ask();
    try {
      const answer = await api.models();
      if (!isNews()) return;
      this.answer = answer;
      this.failure = null;
    } catch (error) {
      if (isNews()) this.failure = error;
    }
  }
}

export const models = new ModelStore();
