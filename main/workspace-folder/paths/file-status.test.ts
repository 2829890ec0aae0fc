import { type Dirent, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newFolder } from '../test-folder'
import { listEntries } from './file-status'

vi.mock('node:fs/promises', { spy: true })

test('what OneDrive keeps is a file or a folder, though Windows lists it as a link', async () => {
  const root = newFolder()
  mkdirSync(join(root, 'folder'))
  writeFileSync(join(root, 'file'), '')
  symlinkSync(root, join(root, 'link'), 'junction')
  const asLink = (name: string) => ({ name, isFile: () => false, isDirectory: () => false, isSymbolicLink: () => true }) as Dirent
  vi.mocked(readdir).mockResolvedValueOnce(['file', 'folder', 'link', 'gone'].map(asLink) as never)
  const kinds = (await listEntries(root)).map((entry) => [entry.name, entry.isFile(), entry.isDirectory(), entry.isSymbolicLink()])
  expect(kinds).toEqual([
    ['file', true, false, false],
    ['folder', false, true, false],
    ['link', false, false, true],
  ])
})
