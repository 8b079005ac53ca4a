// The one signal that somebody is back at this page. What others have changed meanwhile is read then, before the first
// click.

/** Who has touched nothing for so long, in milliseconds, may have been at another page: this one can stay in sight. */
const absence = 5000;
/** A window that comes to the front tells so several times. */
const together = 500;

const listeners = new Set<() => void>();
let touchedAt = Date.now();
let toldAt = 0;

function tell(): void {
  const now = Date.now();
  if (document.visibilityState !== 'visible' || now - toldAt < together) return;
  // The hand that has brought the window to the front moves on.
  touchedAt = toldAt = now;
  for (const listener of listeners) listener();
}

function touch(): void {
  const before = touchedAt;
  touchedAt = Date.now();
  if (touchedAt - before > absence) tell();
}

addEventListener('focus', tell);
document.addEventListener('visibilitychange', tell);
for (const event of ['pointermove', 'pointerdown', 'wheel', 'keydown'])
  addEventListener(event, touch, { capture: true, passive: true });

/** Returns how to stop hearing of it. */
export function whenBack(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
