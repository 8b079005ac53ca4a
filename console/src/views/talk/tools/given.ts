// What a tool was given and said, in a form to show.
import { t } from '../../../stores/preferences.svelte';
import type { Text } from '../../../texts';
import type { Call } from './cards';

/** Models also send what their tool doesn't take. */
export const text = (value: unknown) =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value, null, 2);

/** A terminal writes over what stands before a carriage return, as progress bars want it. */
export const printed = (text: string) => text.replace(/\r+$/gm, '').replace(/^.*\r/gm, '');

const fileFailures = 'aborted|not_found|permission_denied|not_directory|is_directory|invalid|not_supported|unknown';
const endings: readonly (readonly [end: RegExp, shown: Text])[] = [
  [/Command exited with code (\d+)$/, ['Failed with code {0}', '失败，代码 {0}', '失敗，代碼 {0}']],
  [/Command timed out after ([\d.]+)s$/, ['Out of time after {0} s', '{0} 秒后超时', '{0} 秒後逾時']],
  [/(?:Command|Operation) aborted$/i, ['Stopped', '已停止', '已停止']],
];

/** What a tool said that has failed, without the marks that models read, and how it ended, for the card's head. */
export function failure(said: string): { output: string; ending?: string } {
  const output = said
    .replace(/^(tool|validation) error: /, '')
    .replace(new RegExp(`^(?:${fileFailures}): ([^]*) \\(path: ([^]*)\\)$`), '$1: $2');
  for (const [end, shown] of endings) {
    const found = end.exec(output);
    if (found) return { output: output.slice(0, found.index).trimEnd(), ending: t(shown, found[1] ?? '') };
  }
  return { output };
}

export function countLines(text: string): string {
  if (!text) return '';
  const count = text.trimEnd().split('\n').length;
  return count === 1 ? t(['1 line', '1 行', '1 行']) : t('lines', count);
}

const ownWords = /(^|\n\n)\[.*(Showing lines|more lines in file|exceeds|limit reached|lines truncated).*\]$/;

/** The lines that a tool has read or found, without what it says about them itself. */
export function countFound({ output }: Call): string {
  if (output.startsWith('Read image file [')) return '';
  if (/^(No (matches|files) found.*|\(empty directory\))$/.test(output)) return t('lines', 0);
  return countLines(output.replace(ownWords, ''));
}

/** The lines of an edit's patch, without what names its files. */
export function changedLines({ details, state }: Pick<Call, 'details' | 'state'>): string[] {
  const patch = (details as { patch?: unknown } | null | undefined)?.patch;
  if (state === 'failed' || typeof patch !== 'string') return [];
  const isHead = (line: string) => /^(---|\+\+\+|diff |index |===)/.test(line);
  return patch
    .trimEnd()
    .split('\n')
    .filter((line) => !isHead(line));
}

export function countChanges(call: Pick<Call, 'details' | 'state'>): { added: number; removed: number } {
  const count = (sign: string) => changedLines(call).filter((line) => line.startsWith(sign)).length;
  return { added: count('+'), removed: count('-') };
}

export function duration(milliseconds: number): string {
  const seconds = milliseconds / 1000;
  if (seconds < 10 && !Number.isInteger(seconds)) return `${seconds.toFixed(1)} s`;
  const whole = Math.round(seconds);
  return whole < 60 ? `${whole} s` : `${Math.floor(whole / 60)} min ${whole % 60} s`;
}
