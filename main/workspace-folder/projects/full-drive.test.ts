import { readdirSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { openTestFolder, textNode } from '../test-folder'

const drive = vi.hoisted(() => ({ isFull: false }))
vi.mock('../../platform/shared-files', async (importOriginal) => {
  const original = await importOriginal<typeof import('../../platform/shared-files')>()
  return {
    ...original,
    renameReplacingWithWindowsRetry: (...[source, target, check]: Parameters<typeof original.renameReplacingWithWindowsRetry>) =>
      drive.isFull && target.endsWith('.tovan-project.json')
        ? Promise.reject(Object.assign(new Error('no space left on device'), { code: 'ENOSPC' }))
        : original.renameReplacingWithWindowsRetry(source, target, check),
  }
})

test('texts that were written while the drive had no space for their index never come back as new nodes', async () => {
  const { service, save, path, nodes } = await openTestFolder()
  await save(textNode('Story', 'one'))
  drive.isFull = true
  for (const text of ['two', 'three']) await save(textNode('Story', text), textNode('New', `new ${text}`))
  await expect
    .poll(() => service.getState())
    .toMatchObject({ status: 'error', writable: true, message: expect.stringContaining('WORKSPACE_STORAGE_FULL') })
  await service.stop()
  await service.start({ waitForScan: true })
  drive.isFull = false
  await save(textNode('Story', 'four'), textNode('New', 'new four'))
  expect(await service.rescan()).toMatchObject({ status: 'ready', message: null })
  expect(nodes()).toEqual([textNode('Story', 'four'), textNode('New', 'new four')])
  const texts = readdirSync(path()).filter((name) => name.endsWith('.md'))
  expect(texts.map((name) => readFileSync(path(name), 'utf8'))).toEqual(['new four', 'four'])
})
