import { mkdtemp, rm } from 'node:fs/promises'
import type { Duplex } from 'node:stream'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { InterfaceServer } from '../page-server/interface-server'
import { INTERFACE_ORIGIN } from '../page-server/own-addresses'
import { AppWindows } from '../windows/app-windows'
import { ScriptBridge } from './script-bridge'

/** A real window out of sight with `html` as the interface's page, for tests and measures that need no more of the program. */
export async function openTestWindow(pageScript: string, html = '<!doctype html><title>Test</title>') {
  const folder = await mkdtemp(join(tmpdir(), 'tovan-test-window-'))
  const server = new InterfaceServer(async () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body: Buffer.from(html) }))
  await server.start()
  const sockets = new Set<Duplex>()
  const handleUpgrade = server.handleUpgrade.bind(server)
  server.handleUpgrade = (path, accept) =>
    handleUpgrade(path, (request, socket, head) => {
      sockets.add(socket)
      accept(request, socket, head)
    })
  const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, hidden: true })
  const bridge = new ScriptBridge({ server, pageAddress: `${INTERFACE_ORIGIN}/`, pageScript })
  bridge.start()
  const look = { width: 800, height: 600, title: 'Test', backgroundColor: '#0f1014' }
  const window = await bridge.openWindow((script) => windows.open({ ...look, pageScript: script }))
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)
  const dropSockets = () => {
    for (const socket of sockets) socket.destroy()
    sockets.clear()
  }
  const close = async () => {
    bridge.dispose()
    await windows.close()
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
  return { bridge, windows, server, window, folder, dropSockets, close }
}
