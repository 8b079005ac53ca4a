// The sections of the settings, in the order in which they are listed.
import type { Component } from 'svelte';
import type { TextKey } from '../../texts';

export interface Section {
  /** Its last part of the address. */
  id: string;
  name: TextKey;
  /** The names of the settings in it, for those who look for one of them. */
  holds: readonly TextKey[];
  load: () => Promise<{ default: Component }>;
}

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
    holds: ['defaultModel', 'defaultLevel', 'keys', 'ownServers', 'offeredModels', 'proxy'],
    load: () => import('./Models.svelte'),
  },
  {
    id: 'agent',
    name: 'agentSettings',
    holds: ['tools', 'queueModes', 'notices', 'engine'],
    load: () => import('./Agent.svelte'),
  },
  { id: 'project', name: 'projectSettings', holds: ['trust'], load: () => import('./Project.svelte') },
];

export const sectionPath = (id: string) => `/settings/${id}`;
