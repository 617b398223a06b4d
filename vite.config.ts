import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'www',
  // The tablet and the desktop serve the same files from different addresses.
  base: './',
  publicDir: false,
  plugins: [react(), tailwind()],
  build: {
    rollupOptions: { input: ['www/index.html', 'www/rdp-host.html'] },
    outDir: '../dist/www',
    emptyOutDir: true,
    // The web view of the oldest tablets in use.
    target: 'chrome111',
    modulePreload: { polyfill: false },
  },
})
