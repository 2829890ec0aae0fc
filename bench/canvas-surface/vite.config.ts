import { existsSync } from 'node:fs'
import { defineConfig } from 'vite'

/** The page on which canvases are measured. */
export default defineConfig({
  root: import.meta.dirname,
  logLevel: 'warn',
  build: {
    emptyOutDir: true,
    target: 'chrome120',
    rollupOptions: { external: existsSync('node_modules/@xyflow/react') ? [] : [/^@xyflow/] },
  },
})
