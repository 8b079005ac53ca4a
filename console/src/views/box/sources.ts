// Where the box looks: a row for each kind of thing that one can go to by typing its name.
import { api } from '../../api/client';
import { available, shownKey } from '../../commands.svelte';
import { focusWhenThere, isTouched, textIn } from '../../focus';
import { fit } from '../../match';
import type { IconName } from '../../parts/Icon.svelte';
import { router, sessionPath } from '../../router.svelte';
import { FileNames } from '../../stores/file_names';
import { lastPart, parentOf } from '../../paths';
import { openFile, type Folder } from '../../stores/folder.svelte';
import { day, t } from '../../stores/preferences.svelte';
import { sessions, sessionTitle } from '../../stores/sessions.svelte';
import type { SessionInfo } from '../../api/types';
import { sections, settingPath } from '../settings/sections';

export interface Found {
  id: string;
  icon: IconName;
  title: string;
  /** Tells it apart from others of its name. */
  hint?: string;
  /** Words of a conversation around those that were typed. */
  said?: { before: string; match: string; after: string };
  points: number;
  act: () => unknown;
}

const placeOf = (session: SessionInfo) =>
  [sessions.projectName(session), session.branch, day(session.modified)].filter(Boolean).join(' · ');

function findSessions(typed: string): Found[] {
  return sessions.list.map((session, index) => ({
    id: `session ${session.id}`,
    icon: 'talk',
    title: sessionTitle(session),
    hint: placeOf(session),
    // Of the same fit, the newest comes first.
    points: fit(sessionTitle(session), typed) && fit(sessionTitle(session), typed) + 1 / (20 + index),
    act: () => router.go(sessionPath(session.id)),
  }));
}

function findCommands(typed: string): Found[] {
  const others = available().filter(({ name }) => name !== 'box');
  return others.map((command) => ({
    id: `command ${typeof command.name === 'string' ? command.name : command.name[0]}`,
    icon: 'command',
    title: t(command.name),
    hint: isTouched ? '' : shownKey(command),
    points: fit(t(command.name), typed),
    act: command.run,
  }));
}

function findSettings(typed: string): Found[] {
  return sections.flatMap(({ id, name, holds }) =>
    [name, ...holds].map((setting) => ({
      id: `setting ${id} ${setting}`,
      icon: 'settings' as const,
      title: t(setting),
      hint: setting === name ? t('settings') : t(name),
      points: fit(t(setting), typed),
      act: () => router.go(settingPath(id, setting === name ? '' : setting)),
    })),
  );
}

/** Those that answer at once. */
export const near = [findSessions, findCommands, findSettings];

/** `early` is told what is known before the server has answered. */
export async function findFiles(
  typed: string,
  folder: Folder,
  signal: AbortSignal,
  early: (found: Found[]) => void,
): Promise<Found[]> {
  const toFound = (path: string): Found => ({
    id: `file ${path}`,
    icon: 'file',
    title: lastPart(path),
    hint: parentOf(path),
    points: fit(path, typed),
    act: () => {
      openFile(path);
      focusWhenThere(textIn('files', folder.pathOf(path)));
    },
  });
  const names = folder.part(FileNames);
  return (await names.find(typed, 30, signal, (paths) => early(paths.map(toFound)))).map(toFound);
}

/** Looks at what was said, and tells whether some sessions were left out. */
export async function findWords(typed: string, signal: AbortSignal): Promise<{ found: Found[]; isCut: boolean }> {
  const { results, truncated } = await api.search(typed, signal);
  const found = results.flatMap((hit): Found[] => {
    const { session, entryId, match } = hit;
    const title = sessionTitle(session);
    const said = {
      before: hit.before + (hit.touchesBefore ? '' : ' '),
      match,
      after: (hit.touchesAfter ? '' : ' ') + hit.after,
    };
    // The title of many sessions is how they begin. Those that fit were found before.
    const isTitle = hit.titleMatch || title.includes(match + said.after.slice(0, 8).trimEnd());
    if (isTitle && fit(title, typed) > 0) return [];
    const act = () => router.go(sessionPath(session.id, entryId, entryId && match));
    const found = { title, hint: placeOf(session), points: 1, act, ...(!hit.titleMatch && { said }) };
    return [{ id: `words ${session.id}`, icon: 'talk', ...found }];
  });
  return { found, isCut: truncated };
}
