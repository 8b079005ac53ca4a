import { mount } from 'svelte';
import App from './App.svelte';
import './api/media';
import { isDesktop } from './desktop.svelte';
import './design.css';
import './base.css';

// After an update the server has other names for what wasn't loaded yet. What is typed survives the reload.
addEventListener('vite:preloadError', async () => {
  const last = Number(sessionStorage.getItem('corvid-reloaded'));
  if (Date.now() - last < 30_000) return;
  // While nobody answers, a reload would leave no page at all.
  const isThere = await fetch('/api/health').then(
    ({ ok }) => ok,
    () => false,
  );
  if (!isThere) return;
  sessionStorage.setItem('corvid-reloaded', String(Date.now()));
  location.reload();
});

const target = document.getElementById('app');
if (!target) throw new Error('The page has no place for the console.');
mount(App, { target });

// The desktop's window comes with its server, and opens sooner without.
if (import.meta.env.PROD && !isDesktop) void navigator.serviceWorker?.register('/sw.js');
