// The sections of the settings, in the order in which they are listed.
import type { Component } from 'svelte';
import { texts, type Text, type TextKey } from '../../texts';

export interface Section {
  /** Its last part of the address. */
  id: string;
  name: TextKey | Text;
  /** The names of the settings in it, for those who look for one of them. */
  holds: readonly (TextKey | Text)[];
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
    holds: ['defaultModel', 'defaultLevel', 'providers', 'ownServers', 'offeredModels', 'proxy'],
    load: () => import('./Models.svelte'),
  },
  {
    id: 'agent',
    name: 'agentSettings',
    holds: ['tools', 'subagentSettings', 'subagentKinds', 'queueModes', 'notices', 'engine'],
    load: () => import('./Agent.svelte'),
  },
  {
    id: 'servers',
    name: 'serverSettings',
    holds: ['mcpServers', 'skills', 'packages'],
    load: () => import('./Servers.svelte'),
  },
  { id: 'project', name: 'projectSettings', holds: ['trust'], load: () => import('./Project.svelte') },
];

export const sectionPath = (id: string) => `/settings/${id}`;

/** In the address a setting has its English name, whatever language the page has. */
const anchorOf = (setting: TextKey | Text) => (typeof setting === 'string' ? texts[setting] : setting)[0];
export const settingPath = (id: string, setting: TextKey | Text) =>
  `${sectionPath(id)}#${encodeURIComponent(anchorOf(setting))}`;
export const findSetting = ({ holds }: Section, anchor: string) =>
  holds.find((setting) => anchorOf(setting) === anchor);
