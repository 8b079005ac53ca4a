// What a tool was given and said, in a form to show.
import { t } from '../../stores/preferences.svelte';
import type { Call } from './cards';

/** Models also send what their tool doesn't take. */
export const text = (value: unknown) =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value, null, 2);

/** A terminal writes over what stands before a carriage return, as progress bars want it. */
export const printed = (text: string) => text.replace(/\r+$/gm, '').replace(/^.*\r/gm, '');

export function countLines(text: string): string {
  if (!text) return '';
  const count = text.trimEnd().split('\n').length;
  return count === 1 ? t('oneLine') : t('lines', count);
}

/** The lines of an edit's patch, without what names its files. */
export function changedLines({ details, state }: Call): string[] {
  const patch = (details as { patch?: unknown } | null | undefined)?.patch;
  if (state === 'failed' || typeof patch !== 'string') return [];
  const isHead = (line: string) => /^(---|\+\+\+|diff |index |===)/.test(line);
  return patch
    .trimEnd()
    .split('\n')
    .filter((line) => !isHead(line));
}
