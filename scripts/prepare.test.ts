import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { run } from './prepare.mjs'

test.skipIf(process.platform === 'win32')('Node.js is found on Windows, where its path holds a blank', () => {
  const folder = mkdtempSync(join(tmpdir(), 'Program Files '))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const node = join(folder, 'node.exe')
  symlinkSync(process.execPath, node)
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never)
  onTestFinished(() => exit.mockRestore())
  vi.stubEnv('comspec', '/bin/sh')
  onTestFinished(() => void vi.unstubAllEnvs())
  const real = Object.getOwnPropertyDescriptor(process, 'platform')!
  onTestFinished(() => void Object.defineProperty(process, 'platform', real))
  Object.defineProperty(process, 'platform', { ...real, value: 'win32' })
  run(node, ['--version'], { stdio: 'ignore' })
  expect(exit).not.toHaveBeenCalled()
})
