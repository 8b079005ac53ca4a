// The sections of the settings, in the order in which they are listed.
import type { Component } from 'svelte';
import type { TextKey } from '../../texts';

export interface Section {
  /** Its last part of the address. */
  id: string;
  name: TextKey;
  load: () => Promise<{ default: Component }>;
}

export const sections: readonly Section[] = [
  { id: 'appearance', name: 'appearance', load: () => import('./Appearance.svelte') },
  { id: 'models', name: 'models', load: () => import('./Models.svelte') },
  { id: 'agent', name: 'agentSettings', load: () => import('./Agent.svelte') },
  { id: 'project', name: 'projectSettings', load: () => import('./Project.svelte') },
];

export const sectionPath = (id: string) => `/settings/${id}`;
