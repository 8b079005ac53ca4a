// What agents work with.

/** Their own tools, in the order of lists. */
export const ownTools = ['read', 'grep', 'find', 'ls', 'edit', 'write', 'bash'];

/** Files of these names tell agents what to do. */
const instructions = /(^|\/)(AGENTS\.override\.md|(AGENTS|CLAUDE)\.(md|MD)|(APPEND_)?SYSTEM\.md|SKILL\.md)$/;

/** Whether servers, skills or instructions have changed since an agent got its tools: then it can take them over. */
let changedAt = $state(0);

export const equipment = {
  get changedAt(): number {
    return changedAt;
  },
  changed(): void {
    changedAt = Date.now();
  },
  fileChanged(path: string): void {
    if (instructions.test(path)) this.changed();
  },
};
