// What the message box offers while someone types "@" for a file, or "/" for a skill or a command.
import { api } from '../api/client';
import { fit } from '../match';
import type { Conversation } from '../stores/conversation.svelte';
import { FileNames } from '../stores/file_names';
import { lastPart, parentOf } from '../paths';
import type { Folder } from '../stores/folder.svelte';
import { t } from '../stores/preferences.svelte';

export interface Suggestion {
  name: string;
  hint: string;
  /** Takes the place of what was typed. */
  text: string;
}

interface Asked {
  sign: '@' | '/';
  typed: string;
  at: number;
}

/** What is typed at the end of this text asks for suggestions, and where it begins. */
export function askedFor(text: string): Asked | null {
  const file = /(?:^|\s)@([^\s@]*)$/.exec(text);
  if (file) return { sign: '@', typed: file[1] ?? '', at: text.lastIndexOf('@') };
  const command = /^\/([^\s/]*)$/.exec(text);
  return command ? { sign: '/', typed: command[1] ?? '', at: 0 } : null;
}

export const fits = ({ name, text }: Suggestion, { sign, typed }: Asked) =>
  fit(sign === '@' ? text : name.slice(1), typed) > 0;

const toSuggestion = (path: string): Suggestion => ({ name: lastPart(path), hint: parentOf(path), text: `${path} ` });

async function skills(folder: Folder): Promise<Suggestion[]> {
  const { skills: found } = await api.skills(folder.path);
  return found.map(({ name, description, filePath }) => ({
    name: `/${name}`,
    hint: description,
    text: t(['Use the skill {0} ({1}).', '使用技能 {0}（{1}）。', '使用技能 {0}（{1}）。'], name, filePath) + ' ',
  }));
}

async function commands(conversation: Conversation): Promise<Suggestion[]> {
  const { commands } = await conversation.command<{ commands: { name: string; description?: string }[] }>('get_commands');
  return commands.map(({ name, description = '' }) => ({ name: `/${name}`, hint: description, text: `/${name} ` }));
}

/**
 * The best few files, or all skills and commands; nothing where the server can't tell. `early` is told what is known
 * before it has answered.
 */
export async function suggest(
  sign: Asked['sign'],
  typed: string,
  folder: Folder,
  conversation: Conversation | null,
  signal: AbortSignal,
  early: (found: Suggestion[]) => void,
): Promise<Suggestion[]> {
  const nothing = () => [];
  if (sign === '@') {
    const names = folder.part(FileNames).find(typed, 8, signal, (paths) => early(paths.map(toSuggestion)));
    return names.then((paths) => paths.map(toSuggestion), nothing);
  }
  const all = await Promise.all([skills(folder).catch(nothing), conversation && commands(conversation).catch(nothing)]);
  return all
    .flatMap((list) => list ?? [])
    .filter(({ text }, index, others) => others.findIndex((other) => other.text === text) === index);
}
