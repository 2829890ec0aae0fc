import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** The interface: one page, served by the main process under its own origin. */
export default defineConfig({
  root: 'renderer',
  plugins: [react(), tailwindcss()],
  build: { outDir: '../dist/page', emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 4000 },
  server: { host: '127.0.0.1' },
})
