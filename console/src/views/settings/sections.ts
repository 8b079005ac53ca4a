// The sections of the settings, in the order in which they are listed.
import type { Component } from 'svelte';
import { api } from '../../api/client';
import { texts, type Text, type TextKey } from '../../texts';

export interface Section {
  /** Its last part of the address. */
  id: string;
  name: TextKey | Text;
  /** The names of the settings in it, for those who look for one of them. */
  holds: readonly (TextKey | Text)[];
  load: () => Promise<{ default: Component }>;
}

/** For those about a folder too: once it has no conversation, a server that was restarted knows it no more. */
const withFolder = (load: Section['load']) => async () => {
  const folder = localStorage.getItem('corvid-folder');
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

export const sectionPath = (id: string) => `/settings/${id}`;

/** In the address a setting has its English name, whatever language the page has. */
const anchorOf = (setting: TextKey | Text) => (typeof setting === 'string' ? texts[setting] : setting)[0];
export const settingPath = (id: string, setting: TextKey | Text) =>
  `${sectionPath(id)}#${encodeURIComponent(anchorOf(setting))}`;
export const findSetting = ({ holds }: Section, anchor: string) =>
  holds.find((setting) => anchorOf(setting) === anchor);
