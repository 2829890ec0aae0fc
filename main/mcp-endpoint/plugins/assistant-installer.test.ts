import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestGuide } from '../../production-guide/test-guide'
import { AssistantInstaller } from './assistant-installer'

const ENDPOINT = 'http://127.0.0.1:9000/mcp'

/** A host's tool that keeps its marketplaces and plugins in a file beside itself. */
const TOOL = `#!${process.execPath}
const fs = require('fs'), file = __dirname + '/state.json', [, action, ...rest] = process.argv.slice(2)
const state = fs.existsSync(file) ? JSON.parse(fs.readFileSync(file)) : { marketplaces: [], installed: [], log: [] }
const read = (path) => JSON.parse(fs.readFileSync(state.marketplaces[0].source.path + path))
if (action === 'marketplace' && rest[0] === 'add') {
  state.marketplaces.push({ source: { path: rest[1] } })
  state.marketplaces[0].name = read('/.claude-plugin/marketplace.json').name
}
if (action === 'uninstall') state.installed = []
if (action === 'install' && rest[0] !== '--help') {
  state.installed.push({ id: rest[0], version: read('/plugins/tovan-studio/.claude-plugin/plugin.json').version, enabled: !process.env.DISABLED })
}
state.log.push(action === 'marketplace' ? rest[0] : action)
fs.writeFileSync(file, JSON.stringify(state))
console.log(JSON.stringify(state))
`

function openInstaller(env = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-hosts-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'claude'), TOOL, { mode: 0o700 })
  const root = join(folder, 'packages')
  return {
    folder,
    root,
    installer: new AssistantInstaller({ root, guide: openTestGuide(), env: { TOVAN_AGENT_SEARCH_PATH: folder, ...env } }),
  }
}

test.skipIf(process.platform === 'win32')('installs the guide and the endpoint, one at a time, and replaces an earlier copy', async () => {
  const { folder, root, installer } = openInstaller()
  expect(await installer.install('codex', ENDPOINT)).toBe('missing_cli')
  expect(existsSync(root)).toBe(false)
  expect(await Promise.all([installer.install('claude-code', ENDPOINT), installer.install('claude-code', ENDPOINT)])).toEqual([
    'installed',
    'busy',
  ])
  expect(await installer.install('claude-code', ENDPOINT)).toBe('installed')
  expect(JSON.parse(readFileSync(join(folder, 'state.json'), 'utf8')).log.slice(-5)).toEqual([
    'update',
    'list',
    'uninstall',
    'install',
    'list',
  ])
  expect(await installer.overview()).toMatchObject([{ available: false }, { available: true, endpoint: ENDPOINT }, { available: false }])

  const read = (path: string) => readFileSync(join(root, 'claude-code/plugins/tovan-studio/skills/tovan-studio', path), 'utf8')
  expect(read('SKILL.md')).toMatch(/MODULE\.md.*repair-shot/s)
  expect(read('modules/repair-shot/MODULE.md')).toContain('name: tovan-repair-shot')
  expect(read('agents/openai.yaml')).toContain(ENDPOINT)
})

test.skipIf(process.platform === 'win32')('a plugin that the host does not list as enabled is not reported as installed', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const { installer } = openInstaller({ DISABLED: '1' })
  expect(await installer.install('claude-code', ENDPOINT)).toBe('install_failed')
  expect((await installer.overview())[1]).toEqual({ host: 'claude-code', available: true })
})
