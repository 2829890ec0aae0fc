import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { assertSafeWorkspacePath, isManifestRelativePath, safeSegment } from '.'

test.each(['', '/etc/passwd', 'C:x', '\\x', 'a/../b', 'a\\.\\b', 'a//b', 'a\0'])('a manifest may not name %j', (path) => {
  expect(isManifestRelativePath(path)).toBe(false)
})

test.each([
  ['../x', '-x'],
  ['.notes', 'notes'],
  [' . ', 'asset'],
  ['nul.old', 'nul-.old'],
  ['镜'.repeat(100), '镜'.repeat(66)],
])('%j becomes a visible name that stays as it is', (name, expected) => {
  expect(safeSegment(name, 'asset')).toBe(expected)
  expect(safeSegment(expected, 'asset')).toBe(expected)
})

test('no link is followed, whether it leads out of the root or not', async () => {
  const root = mkdtempSync(join(tmpdir(), 'tovan-paths-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  mkdirSync(join(root, 'real'))
  symlinkSync(join(root, 'real'), join(root, 'in'), 'junction')
  symlinkSync(tmpdir(), join(root, 'out'), 'junction')
  await expect(assertSafeWorkspacePath(root, join(root, 'in'))).rejects.toThrow('do not follow symlinks')
  await expect(assertSafeWorkspacePath(root, join(root, 'out'))).rejects.toThrow('symlink escaped its scope')
  await expect(assertSafeWorkspacePath(root, `${root}-other`)).rejects.toThrow('path escaped its scope')
})
