// What can stand open beside a conversation, about its folder. Each view loads when it is first shown.
import type { Component } from 'svelte';
import type { IconName } from '../parts/Icon.svelte';
import type { Folder } from '../stores/folder.svelte';
import type { Text, TextKey } from '../texts';
import Sums from './changes/Sums.svelte';

export interface PaneView {
  id: string;
  name: TextKey | Text;
  icon: IconName;
  key: string;
  /** The pane shows one view at a time, and the drawer below it another. */
  place: 'pane' | 'drawer';
  load: () => Promise<{ default: Component<{ folder: Folder }> }>;
  /** What the button says behind the name, always in sight: it must be small. */
  sums?: Component<{ folder: Folder }>;
}

export const paneViews: readonly PaneView[] = [
  {
    id: 'changes',
    name: 'changes',
    icon: 'changes',
    key: 'Alt+C',
    place: 'pane',
    load: () => import('./changes/Changes.svelte'),
    sums: Sums,
  },
  {
    id: 'files',
    name: 'files',
    icon: 'folder',
    key: 'Alt+L',
    place: 'pane',
    load: () => import('./files/Files.svelte'),
  },
  {
    id: 'terminal',
    name: 'terminal',
    icon: 'terminal',
    key: 'Alt+R',
    place: 'drawer',
    load: () => import('./terminal/Terminal.svelte'),
  },
];
