// The sections of the settings, in the order in which they are listed.
import type { Component } from 'svelte';
import { api } from '../../api/client';
import { router } from '../../router.svelte';
import type { TextKey } from '../../texts';

export interface Section {
  /** Its last part of the address. */
  id: string;
  name: TextKey;
  /** The settings in it, for those who look for one of them. Each is the `id` of its place there. */
  holds: readonly TextKey[];
  load: (folder: string) => Promise<{ default: Component }>;
}

/** For those about a folder too: once it has no conversation, a server that was restarted knows it no more. */
const withFolder = (load: () => ReturnType<Section['load']>) => async (folder: string) => {
  const [view] = await Promise.all([load(), folder && api.validateFolder(folder).catch(() => {})]);
  return view;
};

export const sections: readonly Section[] = [
  {
    id: 'appearance',
    name: 'appearance',
    holds: ['language', 'theme', 'password'],
    load: () => import('./Appearance.svelte'),
  },
  {
    id: 'models',
    name: 'models',
    holds: ['defaultModel', 'defaultLevel', 'providers', 'ownServers', 'offeredModels', 'proxy'],
    load: () => import('./Models.svelte'),
  },
  {
    id: 'agent',
    name: 'agentSettings',
    holds: ['tools', 'subagentSettings', 'subagentKinds', 'queueModes', 'notices', 'engine'],
    load: withFolder(() => import('./Agent.svelte')),
  },
  {
    id: 'servers',
    name: 'serverSettings',
    holds: ['mcpServers', 'skills', 'packages'],
    load: withFolder(() => import('./Servers.svelte')),
  },
  {
    id: 'project',
    name: 'projectSettings',
    holds: ['trust'],
    load: withFolder(() => import('./Project.svelte')),
  },
];

export const sectionPath = (id: string) => (id ? `/settings/${id}` : '/settings');

/** Leads there, and stays with the project that is chosen in the address. */
export function settingPath(id = '', setting: TextKey | '' = ''): string {
  const folder = router.open('folder');
  return sectionPath(id) + (folder && `?folder=${encodeURIComponent(folder)}`) + (setting && `#${setting}`);
}

/** Where somebody signs in to a provider, at once. */
export const signInPath = (provider: string) => `${sectionPath('models')}?sign-in=${encodeURIComponent(provider)}`;
/** Where the key of a provider is changed. */
export const keyPath = (provider: string) => `${sectionPath('models')}?key=${encodeURIComponent(provider)}`;
