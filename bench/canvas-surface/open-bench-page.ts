import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { InterfaceServer } from '../../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../../main/platform/page-server/own-addresses'
import { serveFolder } from '../../main/platform/page-server/serve-folder'
import { AppWindows } from '../../main/platform/windows/app-windows'
import { openTestDisplay } from '../../main/platform/windows/test-display'
import { UNLIMITED } from './frame-times'

/** Builds the page in that folder, and shows it in a window that draws as fast as it can. */
export async function openBenchPage(source: string) {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const page = join(folder, 'page')
  const vite = ['node_modules/vite/bin/vite.js', 'build', source, '--config', 'vite.config.ts', '--outDir', page]
  execFileSync(process.execPath, [...vite, '--emptyOutDir', '--logLevel', 'error'])

  const closeDisplay = await openTestDisplay()
  const server = new InterfaceServer(serveFolder(page))
  await server.start()
  const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, switches: UNLIMITED, softwareWebGl: true })
  const window = await windows.open({ width: 1440, height: 900, title: 'Canvas', backgroundColor: '#0d0e0d' })
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)

  async function close() {
    await windows.close()
    await server.close()
    closeDisplay()
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
  return { window, close }
}
