import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentConfiguration } from '#schema/records/assistant-engines'
import type { GenerationSettings } from '#schema/records/generation-settings'
import { AgentConfigurations } from './agent-configurations'
import { type Engines, listEngines } from './engine-list'

const agent = (fields?: Partial<AgentConfiguration>): AgentConfiguration => ({
  id: 'custom:a',
  name: 'Mine',
  command: 'mine',
  args: [],
  ...fields,
})

function openFile() {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-agents-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'agent-configurations.json')
  return { path, configurations: new AgentConfigurations(path) }
}

test('saves that overlap lose nothing, and an agent that is saved again moves to the end', async () => {
  const { configurations } = openFile()
  await Promise.all([agent(), agent({ id: 'kimi' }), agent({ name: ' Again ' })].map((each) => configurations.save(each)))
  expect(await configurations.list()).toEqual([agent({ id: 'kimi' }), agent({ name: 'Again' })])
  await configurations.remove('kimi')
  expect(await configurations.list()).toHaveLength(1)
})

test.each<Partial<AgentConfiguration>>([{ id: 'builtin' }, { id: 'custom:a/b' }, { name: 'A\tB' }, { command: 'a\nb' }, { args: ['\0'] }])(
  'refuses %j',
  async (fields) => {
    await expect(openFile().configurations.save(agent(fields))).rejects.toThrow(Object.keys(fields)[0])
  },
)

test('a file that cannot be read is not written over, and leaves the built-in engine at hand', async () => {
  const { path, configurations } = openFile()
  const text = JSON.stringify({ version: 1, agents: [agent(), agent()] })
  writeFileSync(path, text)
  await expect(configurations.save(agent({ id: 'kimi' }))).rejects.toThrow('AGENT_CONFIG_READ_FAILED')
  expect(readFileSync(path, 'utf8')).toBe(text)
  const engines: Partial<Engines> = { configurations, readTextModel: async () => 'own', discoverAgents: async () => [] }
  const settings = { cloudGenerationAllowed: false } as GenerationSettings
  expect(await listEngines(engines as Engines, settings)).toMatchObject([{ id: 'builtin', availability: 'available' }])
})
