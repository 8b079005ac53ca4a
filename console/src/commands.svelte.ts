// The one table of commands: the box, menus, tooltips and the keyboard read it.
import { untrack } from 'svelte';
import { stopWaiting } from './focus';
import { t } from './stores/preferences.svelte';
import type { Text, TextKey } from './texts';

export interface Command {
  name: TextKey | Text;
  /** As "Ctrl+K" or "Alt+ArrowUp": none that a browser or a shell needs. */
  key?: string;
  /** It leads from one to the next, also for as long as the key is held. All else happens once. */
  isStep?: true;
  /** Whether it would do anything now; always, when left out. */
  when?: () => boolean;
  run: () => unknown;
}

let offered = $state.raw<readonly Command[]>([]);

/** Called while a component is made: its commands are in the table for as long as it is on the page. */
export function addCommands(commands: readonly Command[]): void {
  $effect.pre(() => {
    offered = [...untrack(() => offered), ...commands];
    return () => (offered = offered.filter((command) => !commands.includes(command)));
  });
}

/** What can be done now. */
export const available = () => offered.filter(({ when }) => when?.() ?? true);

const arrows: Record<string, string> = { Up: '↑', Down: '↓', Left: '←', Right: '→' };

/** There, Option alone types letters, such as "@" and "ł". */
const isMac = /^(Mac|iP)/.test(navigator.platform);

/** Whether a key means us, and types nothing. */
export const hasAlt = (event: KeyboardEvent) => event.altKey && (event.ctrlKey || !isMac);

/** A key as it stands on keyboards. */
export const shownKey = ({ key = '' }: Pick<Command, 'key'>) =>
  key
    .replace(/Arrow(\w+)/, (_, way: string) => arrows[way] ?? way)
    .replace('Alt', isMac ? 'Control+Option' : 'Alt');

/** For tooltips: the name with its key. */
export const hint = (command: Command) => t(command.name) + (command.key ? ` (${shownKey(command)})` : '');

export function keyOf(event: KeyboardEvent): string {
  // With Alt some keyboards type other signs than the key shows.
  const letter = /^[a-z]$/i.test(event.key) ? event.key : /^Key([A-Z])$/.exec(event.code)?.[1];
  const hasCtrl = event.metaKey || (event.ctrlKey && !(isMac && event.altKey));
  const names = [hasCtrl && 'Ctrl', event.altKey && 'Alt', event.shiftKey && 'Shift'];
  return [...names, letter?.toUpperCase() ?? event.key].filter(Boolean).join('+');
}

/** In a terminal every key is the shell's, but those that lead out of it. */
export const leadsOut = (event: KeyboardEvent) => hasAlt(event) && ['Alt+M', 'Alt+R'].includes(keyOf(event));

/** Runs the command of a key that nothing on the page wanted for itself. */
export function runKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing || event.getModifierState('AltGraph')) return;
  if (event.altKey && !hasAlt(event)) return;
  const pressed = keyOf(event);
  const command = available().findLast(({ key }) => key === pressed);
  if (!command) return;
  event.preventDefault();
  if (event.repeat && !command.isStep) return;
  stopWaiting();
  command.run();
}
