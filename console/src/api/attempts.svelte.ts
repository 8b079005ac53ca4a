// Runs what may take a while and may fail, and keeps why the last of it did.
import { words } from './client';

export class Attempts {
  error = $state('');
  isBusy = $state(false);

  /** Tells whether it worked. */
  async run(work: () => Promise<unknown>): Promise<boolean> {
    this.isBusy = true;
    try {
      await work();
      this.error = '';
    } catch (failure) {
      this.error = words(failure);
    }
    this.isBusy = false;
    return !this.error;
  }
}
