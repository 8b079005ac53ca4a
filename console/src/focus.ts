import { tick } from 'svelte';

/** Lets the keyboard go on here when what had the focus has left the page. */
export async function catchFocus(find: () => HTMLElement | null | undefined): Promise<void> {
  await tick();
  if (document.activeElement === document.body) find()?.focus({ preventScroll: true });
}

/** The message box is where most people go on. */
export const messageBox = () => document.getElementById('message');
