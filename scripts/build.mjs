// Builds the interface, the bridge script and the main process beside each other into dist/.
import { existsSync } from 'node:fs'
import { build } from 'vite'
import { copyFolder } from './copy-folder.mjs'
import { readBuildSettings } from './build-settings.mjs'
import { packGuide } from './pack-guide.mjs'

const NATIVE_PACKAGES = ['@napi-rs/keyring', 'better-sqlite3', 'open', 'pdfjs-dist', 'quickjs-wasi', 'sharp', 'trash']

export const bridgeBuild = {
  configFile: false,
  logLevel: 'warn',
  build: {
    outDir: 'dist/bridge',
    target: 'chrome120',
    lib: { entry: 'bridge/page/main.ts', formats: ['iife'], name: 'tovanBridge', fileName: () => 'bridge.js' },
  },
}

export const mainBuild = {
  configFile: false,
  logLevel: 'warn',
  define: { BUILT_IN_SETTINGS: JSON.stringify(readBuildSettings()) },
  ssr: { noExternal: true, external: NATIVE_PACKAGES },
  build: {
    ssr: true,
    ssrEmitAssets: true,
    outDir: 'dist/main',
    target: 'node20',
    sourcemap: true,
    // What a worker shares with the program gets a chunk of its own only when the worker is an entry too.
    rollupOptions: {
      input: ['main/main.ts', 'main/scripts/novel-documents/document-worker.ts', 'main/mcp-stdio-bridge/mcp-stdio-bridge.ts'],
      // All in one folder: code finds the workers beside itself, whichever chunk it lands in.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
  plugins: [
    {
      name: 'production-guide',
      generateBundle() {
        this.emitFile({ type: 'asset', fileName: 'agent-skill/guide.json', source: packGuide() })
      },
    },
  ],
}

export const pageBuild = {
  configFile: 'vite.config.ts',
  logLevel: 'warn',
  // Not in the config file, which the benchmarks use for pages of their own.
  build: { rollupOptions: { input: ['renderer/index.html', 'renderer/render-worker.html'] } },
}

if (process.argv[1] === import.meta.filename) {
  await Promise.all([build(pageBuild), build(bridgeBuild), build(mainBuild)])
  // The page shows them by address, and the main process stores the chosen ones.
  for (const name of ['style-presets', 'style-anchors']) {
    if (existsSync(`renderer/${name}`)) copyFolder(`renderer/${name}`, `dist/page/${name}`)
  }
}
