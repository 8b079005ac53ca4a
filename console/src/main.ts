import { mount } from 'svelte';
import App from './App.svelte';
import './design.css';
import './base.css';

const target = document.getElementById('app');
if (!target) throw new Error('The page has no place for the console.');
mount(App, { target });

if (import.meta.env.PROD) void navigator.serviceWorker?.register('/sw.js');
