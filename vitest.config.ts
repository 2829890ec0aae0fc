import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { BROWSER, findNeeded } from './main/platform/programs/find-program.mjs'
import { secondTries } from './scripts/second-tries.ts'

/** With real browsers, on a machine that is busy with the other tests. What fails twice is a fault. */
const retry = 1
/** How long a test waits for a state. */
const patience = { poll: { timeout: 10_000 } }

const PAGE_LIBRARIES = [
  'react',
  'react-dom',
  'react-dom/client',
  'react/jsx-dev-runtime',
  'radix-ui',
  'lucide-react',
  'sonner',
  'zustand',
  'zustand/react/shallow',
  'lexical',
  '@lexical/react/LexicalComposer',
  '@lexical/react/LexicalComposerContext',
  '@lexical/react/LexicalContentEditable',
  '@lexical/react/LexicalErrorBoundary',
  '@lexical/react/LexicalHistoryPlugin',
  '@lexical/react/LexicalPlainTextPlugin',
  '@tanstack/react-query',
  '@tanstack/react-virtual',
  'vitest-browser-react',
  'react-markdown',
  'remark-gfm',
  'remend',
  'marked',
  'axe-core',
  'mediabunny',
  'three',
  'three/addons/controls/OrbitControls.js',
  'three/addons/controls/TransformControls.js',
  'three/addons/loaders/GLTFLoader.js',
  'three/addons/utils/SkeletonUtils.js',
  '@react-three/fiber',
]

export default defineConfig({
  test: {
    reporters: ['default', secondTries],
    // Read from here for every project. A busy machine takes long to open a page.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        // Plain functions. They share their modules, which take longer to load than to test, and get no second try.
        test: { name: 'rules', environment: 'node', include: ['packages/**/*.test.ts'], isolate: false, testTimeout: 60_000 },
      },
      {
        // Main-process code on real SQLite files and real folders.
        test: {
          name: 'node',
          retry,
          expect: patience,
          environment: 'node',
          include: ['main/**/*.test.ts', 'bridge/**/*.test.ts', 'scripts/**/*.test.ts', 'stand-ins/**/*.test.ts'],
          // Some start browsers and whole programs, on machines that are busy with the other tests.
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        plugins: [react(), tailwindcss()],
        // Found now, or the first run reloads the page in the middle of its tests.
        optimizeDeps: { include: PAGE_LIBRARIES },
        test: {
          name: 'page',
          retry,
          expect: patience,
          include: ['renderer/**/*.test.ts', 'renderer/**/*.test.tsx', 'packages/infinite-canvas/**/*.test.tsx'],
          setupFiles: ['renderer/foundation/test-page.ts'],
          testTimeout: 60_000,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findNeeded(BROWSER) ?? undefined } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // The real program in a real window.
        test: {
          name: 'app',
          retry,
          expect: patience,
          environment: 'node',
          // Their stand-ins for the system's dialogs are those of a Linux desktop.
          include: process.platform === 'linux' ? ['e2e/**/*.test.ts'] : [],
          testTimeout: 180_000,
          hookTimeout: 120_000,
          setupFiles: ['e2e/own-display.ts'],
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
