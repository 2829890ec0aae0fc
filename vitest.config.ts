import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

const onPath = (process.env.PATH ?? '')
  .split(delimiter)
  .flatMap((folder) => ['chromium', 'google-chrome', 'chrome'].map((name) => join(folder, name)))
const browser = process.env.TOVAN_BROWSER_PATH ?? onPath.find((path) => existsSync(path))

export default defineConfig({
  test: {
    projects: [
      {
        // Plain functions, and main-process code on real SQLite files and real folders.
        test: {
          name: 'node',
          environment: 'node',
          include: ['packages/**/*.test.ts', 'main/**/*.test.ts', 'bridge/**/*.test.ts', 'scripts/**/*.test.ts'],
          testTimeout: 30_000,
        },
      },
      {
        plugins: [react()],
        test: {
          name: 'page',
          include: ['renderer/**/*.test.ts', 'renderer/**/*.test.tsx'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: browser } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // The real program in a real window.
        test: {
          name: 'app',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          fileParallelism: false,
        },
      },
    ],
  },
})
