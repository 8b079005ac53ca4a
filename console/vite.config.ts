import { svelte } from '@sveltejs/vite-plugin-svelte';
import { defineConfig } from 'vite';

export default defineConfig({
  plugins: [svelte()],
  build: {
    target: 'es2022',
    // While a style sheet is on its way, WebKit gives new elements no size: lists would hide rows measured then.
    cssCodeSplit: false,
  },
});
