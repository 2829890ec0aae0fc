import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { inTemporaryFolder, removeAbandonedFolders } from './temporary-folder'

vi.mock('node:fs/promises', { spy: true })

test('a start clears away what a killed studio was working on, and nothing else', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'tovan-test-'))
  vi.stubEnv(process.platform === 'win32' ? 'TEMP' : 'TMPDIR', parent)
  onTestFinished(() => void vi.unstubAllEnvs())
  const ended = spawnSync(process.execPath, ['--version']).pid
  const kept = [`tovan-compose-p${process.ppid}-aB3dE6`, `holiday-p${ended}-aB3dE6`, 'tovan-compose-notes']
  for (const name of [...kept, `tovan-compose-p${ended}-aB3dE6`]) {
    mkdirSync(join(parent, name))
    writeFileSync(join(parent, name, 'stretch-0.mp4'), 'film')
  }
  await inTemporaryFolder('tovan-compose-', async (folder) => {
    await removeAbandonedFolders()
    expect(readdirSync(parent).sort()).toEqual([...kept, folder.slice(parent.length + 1)].sort())
  })
  expect(readdirSync(parent).sort()).toEqual(kept.sort())
})

test('work that is done stays done when its folder can’t be removed', async () => {
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' }))
  let folder = ''
  onTestFinished(() => rm(folder, { recursive: true }))
  expect(await inTemporaryFolder('tovan-compose-', async (path) => (folder = path))).toBe(folder)
})
