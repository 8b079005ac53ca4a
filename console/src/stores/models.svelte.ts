// The models that can be used now, and the one chosen for the next session.
import { api } from '../api/client';
import { Newest } from '../api/newest';
import type { Model, Models } from '../api/types';

export const modelKey = (model: { provider: string; id: string }) => `${model.provider}:${model.id}`;

/** How long a model may think, from the least on. */
export const thinkingLevels = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

class ModelStore {
  answer = $state.raw<Models | null>(null);
  failure = $state.raw<unknown>(null);
  private asked = false;
  private readonly newest = new Newest();

  constructor() {
    // Another tab may have changed them.
    document.addEventListener('visibilitychange', () => {
      if (this.asked && document.visibilityState === 'visible') void this.refresh();
    });
  }

  get list(): Model[] {
    return this.answer?.modelList ?? [];
  }
  /** Key of the default model. */
  get usual(): string {
    const usual = this.answer?.defaultModel;
    return usual ? `${usual.provider}:${usual.modelId}` : '';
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

  /** Asks the first time only. */
  load(): void {
    if (!this.asked) void this.refresh();
  }

  /** After a provider was connected: its models are wanted, unless some were chosen before. */
  async connect(provider: string): Promise<void> {
    try {
      const { allEnabled, providers } = await api.enabledModels();
      const known = providers.find(({ id }) => id === provider);
      if (!allEnabled && known?.enabledCount === 0) await api.enableProvider(provider);
    } finally {
      await this.refresh();
    }
  }

  async refresh(): Promise<void> {
    this.asked = true;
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
