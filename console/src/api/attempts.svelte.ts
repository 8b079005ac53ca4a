// Runs what may fail, and keeps why the last of it did.
import { words } from './client';

export class Attempts {
  error = $state('');

  async run(work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
      this.error = '';
    } catch (failure) {
      this.error = words(failure);
    }
  }
}
