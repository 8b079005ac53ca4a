// What agents work with.

/** Their own tools, in the order of lists. */
export const ownTools = ['read', 'grep', 'find', 'ls', 'edit', 'write', 'bash'];

/** Whether servers or skills have changed since an agent got its tools: then it can take them over. */
let changedAt = $state(0);

export const equipment = {
  get changedAt(): number {
    return changedAt;
  },
  changed(): void {
    changedAt = Date.now();
  },
};
