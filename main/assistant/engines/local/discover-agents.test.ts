/*
 * Runs agent discovery against real temporary folders, and feeds the path, command and proxy
 * helpers made-up input. The two tests that build folders on disk are skipped on Windows. The
 * Windows rules can run on any system, because platform, folders, environment and file lookups are
 * passed in as arguments.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { agentSearchPaths } from '../../../platform/programs'
import { resolveAgentCommand } from './agent-command'
import { resolveAgentNetwork } from './agent-network'
import { discoverAgents } from './discover-agents'

/**
 * Call it only inside a running test: the removal is tied to that test, and happens whether it
 * passes or fails.
 */
function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-agents-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

test.skipIf(process.platform === 'win32')('finds agents only where it is told to look', async () => {
  const [searched, elsewhere] = [makeFolder(), makeFolder()]
  for (const file of [join(searched, 'qwen'), join(searched, 'claude'), join(elsewhere, 'codex')]) writeFileSync(file, '', { mode: 0o755 })
  // Present but without the execute bit, so it has to count as not installed.
  writeFileSync(join(searched, 'kimi'), '', { mode: 0o644 })
  // codex is executable, yet lies only in PATH. With TOVAN_AGENT_SEARCH_PATH set, PATH must not be
  // consulted.
  const agents = await discoverAgents({
    env: { TOVAN_AGENT_SEARCH_PATH: searched, PATH: elsewhere },
    configurations: [
      { id: 'custom:relative', name: 'Relative', command: './qwen', args: [] },
      { id: 'gemini', name: 'Mine', command: 'qwen', args: ['--mine'] },
    ],
  })
  expect(Object.fromEntries(agents.map(({ id, availability }) => [id, availability]))).toMatchObject({
    'qwen-code': 'available',
    claude: 'adapter_required',
    codex: 'not_installed',
    kimi: 'not_installed',
    'custom:relative': 'not_installed',
    doubao: 'unsupported',
  })
  // A configuration under a preset's id is spread over that preset, so gemini now resolves the
  // qwen command.
  expect(agents.find(({ id }) => id === 'gemini')).toMatchObject({ executable: join(searched, 'qwen'), args: ['--mine'], configured: true })
})

test.skipIf(process.platform === 'win32')('searches the newest Node versions first, and not all', async () => {
  const home = makeFolder()
  for (let major = 1; major <= 40; major++) mkdirSync(join(home, `.nvm/versions/node/v${major}.0.0`), { recursive: true })
  const versions = (await agentSearchPaths({ home, env: {} })).flatMap((folder) => /node\/v(\d+)/.exec(folder)?.[1] ?? [])
  // Versions 40 down to 9 make 32. Sorting them as text would put v9 first.
  expect([versions.length, versions[0], versions.at(-1)]).toEqual([32, '40', '9'])
})

test("reads Windows' variables in any case, without quotes, repeats and relative folders", async () => {
  // The relative bin is dropped, and the last entry is the first folder again in other letter
  // case.
  const env = { Path: '"C:\\My Tools";bin;c:\\my tools', pnpm_home: 'D:\\pnpm' }
  const folders = await agentSearchPaths({ platform: 'win32', home: 'C:\\Ann', env })
  expect(folders.slice(0, 3)).toEqual(['C:\\My Tools', 'C:\\Ann\\.volta\\bin', 'D:\\pnpm'])
})

const shim = (script: string) => `"%_prog%"  "%dp0%\\${script}" %*\r\n`
const throughNode = { executable: 'C:\\node\\node.exe', args: ['C:\\npm\\cli.js', '--acp'], installed: true }
// Installed without an executable is what discoverAgents reports as unsupported.
test.each<[string, Record<string, string>, object]>([
  ['the script behind a shim', { 'qwen.cmd': shim('cli.js'), qwen: '#!/bin/sh' }, throughNode],
  ['nothing for a shim of two scripts', { 'qwen.cmd': shim('cli.js') + shim('other.js'), qwen: '#!/bin/sh' }, { installed: true }],
  ['nothing for a shim that holds a command', { 'qwen.cmd': shim('a&b.js'), 'a&b.js': '' }, { installed: true }],
])('on Windows starts %s', async (_name, inNpm, expected) => {
  // The scripts cli.js and a&b.js do exist here, so those refusals come from the shim's form and
  // not from a missing file.
  const contents = new Map(Object.entries({ 'cli.js': '', ...inNpm }).map(([name, text]) => [`C:\\npm\\${name}`, text]))
  contents.set('C:\\node\\node.exe', '')
  const files = { usable: async (file: string) => contents.has(file), launcher: async (file: string) => contents.get(file) }
  expect(await resolveAgentCommand('qwen', ['--acp'], ['C:\\npm', 'C:\\node'], 'win32', files)).toEqual(expected)
})

// Entries are tried in order. The one with a user and password is passed over for the SOCKS entry
// behind it.
test.each([
  ['PROXY proxy.example:80; DIRECT', 'http://proxy.example:80'],
  ['PROXY ann:secret@a.example:8080; SOCKS b.example:1080', 'socks5://b.example:1080'],
  ['DIRECT', undefined],
  ['QUIC c.example:443', 'AGENT_NETWORK_FAILED'],
])('the proxy answer "%s" gives an agent %s', async (answer, expected) => {
  const network = resolveAgentNetwork({ mode: 'system', proxyBypassRules: '' }, 'https://models.example', async () => answer)
  // Folds success and failure into one value, so that a row can expect either an address or an
  // error code.
  expect(
    await network.then(
      (found) => found!.proxyUrl,
      (error: Error) => error.message,
    ),
  ).toBe(expected)
})
