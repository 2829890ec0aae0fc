// Starts the studio from source. The page changes while you edit it; a change of the main process asks for a new start.
import { createServer as createTcpServer } from 'node:net'
import { launchStudio } from './launch.mjs'
import { preparePackages, prepareProgram } from './prepare.mjs'

preparePackages()
prepareProgram()
const { createServer } = await import('vite')
const port = await freePort()
const server = await createServer({
  configFile: 'vite.config.ts',
  // The window shows the page under the program's own address, and asks for changes at the server's.
  server: { port, strictPort: true, hmr: { protocol: 'ws', host: '127.0.0.1', clientPort: port } },
})
await server.listen()
const address = `http://127.0.0.1:${port}/`
console.log(`The interface alone, on browser storage: ${address}`)
const env = { ...process.env, TOVAN_INTERFACE_URL: address }
const studio = launchStudio(env)
studio.on('close', (code) => {
  void server.close().finally(() => process.exit(code ?? 1))
})

function freePort() {
  return new Promise((resolve, reject) => {
    const probe = createTcpServer()
    probe.on('error', reject)
    probe.listen(0, '127.0.0.1', () => {
      const { port } = probe.address()
      probe.close(() => resolve(port))
    })
  })
}
