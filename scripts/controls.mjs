// Serves a page that shows every control of the interface in every state, for those who build screens from them.
import { preparePackages } from './prepare.mjs'

preparePackages()
const { createServer } = await import('vite')
const server = await createServer({ configFile: 'vite.config.ts' })
await server.listen()
console.log(`The controls are shown at ${server.resolvedUrls?.local[0]}control-gallery.html`)
