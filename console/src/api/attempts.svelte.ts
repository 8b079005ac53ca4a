// Runs what may take a while and may fail, keeps why the last of it did, and knows whether somebody has gone on since.
import { untrack } from 'svelte';
import { router } from '../router.svelte';
import { words } from './client';

/** Who has gone on to a file or a terminal beside the talk is elsewhere, too, and so is who writes a message. */
const whereabouts = () =>
  document.activeElement?.closest('[data-pane], #message:not(:placeholder-shown)') ?? router.moves;

export class Attempts {
  error = $state('');
  isBusy = $state(false);
  private running = 0;
  private readonly pressed = new Set<unknown>();

  /** `about` is what somebody is busy with, such as the text of a form; otherwise it is where they are. */
  constructor(private readonly about: () => unknown = whereabouts) {}

  /**
   * Tells whether it worked. What leads somewhere, closes or empties something belongs in `then`: it is left out when
   * they are busy with something else by now.
   */
  async run<Answer>(work: () => Promise<Answer>, then?: (answer: Answer) => unknown): Promise<boolean> {
    const { about, error } = untrack(() => ({ about: this.about(), error: this.error }));
    this.isBusy = ++this.running > 0;
    try {
      const answer = await work();
      // Another one may have failed meanwhile.
      if (this.error === error) this.error = '';
      if (this.about() === about) await then?.(answer);
      return true;
    } catch (failure) {
      this.error = words(failure);
      return false;
    } finally {
      this.isBusy = --this.running > 0;
    }
  }

  /** However often somebody presses: what has this name begins again only when it is over. */
  async once<Answer>(name: unknown, work: () => Promise<Answer>, then?: (answer: Answer) => unknown): Promise<boolean> {
    if (this.pressed.has(name)) return false;
    this.pressed.add(name);
    const isDone = await this.run(work, then);
    this.pressed.delete(name);
    return isDone;
  }
}
