// Opens the studio on a throw-away data folder, connected to the stand-ins: the whole way without keys or costs.
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launchStudio } from './launch.mjs'
import { preparePackages, prepareProgram } from './prepare.mjs'

preparePackages()
prepareProgram()
const { tsImport } = await import('tsx/esm/api')
const { startStandIns } = await tsImport('../stand-ins/index.ts', import.meta.url)
const standIns = await startStandIns(({ service, step, model, amount, unit }) =>
  console.log(`Would have cost ${amount} ${unit}: ${step} with ${model} at ${service}`),
)
const folder = await mkdtemp(join(tmpdir(), 'tovan-rehearsal-'))
console.log(`Rehearsing in ${folder}, which goes when the studio is closed. Stories to try are in stand-ins/sample-stories.`)
const [userDataFolder, workspaceFolder] = [join(folder, 'data'), join(folder, 'workspace')]
await Promise.all([mkdir(userDataFolder), mkdir(workspaceFolder)])
// Its migrations are found by the bundler.
const { runnerImport } = await import('vite')
const { LocalStore } = (await runnerImport('./main/store/local-store.ts')).module
const store = new LocalStore({ userDataFolder })
store.workspaces.setLocalWorkspaceFolderPath(workspaceFolder)
store.close()
// The default provider's tasks need a keychain, which not every machine has.
const providers = { version: 3, providers: {}, routing: { image: 'openai', video: 'volcengine' } }
await writeFile(join(userDataFolder, 'byok-providers.json'), JSON.stringify(providers))

const env = { ...process.env, ...standIns.env, ...standIns.cloud.env, TOVAN_DESKTOP_USER_DATA_DIR: userDataFolder }
const studio = launchStudio(env)
const [code] = await once(studio, 'close')

await standIns.close()
// The browser writes for a moment after the program has ended.
await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
process.exitCode = code ?? 1
