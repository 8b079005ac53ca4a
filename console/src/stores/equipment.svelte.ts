// What agents work with.

/** Their own tools, in the order of lists. */
export const ownTools = ['read', 'grep', 'find', 'ls', 'edit', 'write', 'bash'];

/** When servers, skills or kinds of agents were last changed on this page. */
let changedAt = $state(0);

export const equipment = {
  get changedAt(): number {
    return changedAt;
  },
  changed(): void {
    changedAt = Date.now();
  },
};
