// A reply that is being written. The stream tells all of it once, and then only what is new.
import type { Change, Message } from '../api/types';

/** A part of it after a change; undefined where that doesn't fit. What hasn't changed stays the same object. */
function changed(part: unknown, [[step, ...rest], value, text]: Change): unknown {
  if (step === undefined) {
    if (text === undefined) return value;
    return typeof part === 'string' && part.length >= Number(value) ? part.slice(0, Number(value)) + text : undefined;
  }
  if (typeof part !== 'object' || part === null) return undefined;
  const copy = (Array.isArray(part) ? [...(part as unknown[])] : { ...part }) as Record<string | number, unknown>;
  copy[step] = changed(copy[step], [rest, value, text] as Change);
  return copy[step] === undefined ? undefined : copy;
}

export class GrowingReply {
  private message: Message | null = null;

  /** Takes all of it; null when it is over, or when something may be missing from now on. */
  begin(message: Message | null): void {
    // Whoever shows it may leave out parts.
    this.message = message && { ...message };
  }

  /** Returns all of it; null when these don't fit. */
  grow(changes: readonly Change[]): Message | null {
    const message = changes.reduce<unknown>(changed, this.message) as Message | null | undefined;
    this.begin(message ?? null);
    return message ?? null;
  }
}
