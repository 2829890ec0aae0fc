import fs, { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { renameSyncWithWindowsRetry } from './shared-files'

test('on Windows a file that a virus scanner holds for a moment is renamed all the same', () => {
  const folder = mkdtempSync(join(tmpdir(), 'shared-files-'))
  const { renameSync } = fs
  const platform = vi.spyOn(process, 'platform', 'get')
  onTestFinished(() => {
    fs.renameSync = renameSync
    syncBuiltinESMExports()
    platform.mockRestore()
    rmSync(folder, { recursive: true })
  })
  const [source, target] = [join(folder, 'new'), join(folder, 'library')]
  const move = (system: NodeJS.Platform) => {
    writeFileSync(source, '')
    platform.mockReturnValue(system)
    let held = 2
    fs.renameSync = (...paths) => {
      if (held-- > 0) throw Object.assign(new Error('Held.'), { code: 'EBUSY' })
      renameSync(...paths)
    }
    syncBuiltinESMExports()
    renameSyncWithWindowsRetry(source, target)
  }
  expect(() => move('linux')).toThrow('Held.')
  move('win32')
  expect(existsSync(target)).toBe(true)
})
