import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SystemInstaller } from './index'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'installer-'))
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Stands in for the system's question for the password; the installation itself ends with the given code. */
function installationEndsWith(code: number): void {
  for (const name of ['pkexec', 'apt-get']) {
    writeFileSync(join(folder, name), `#!/bin/sh\necho "$@" > '${folder}/asked'\necho "dpkg is locked" >&2\nexit ${code}\n`)
    chmodSync(join(folder, name), 0o755)
  }
}

test.runIf(process.platform === 'linux')('the program starts again after its package was installed', async () => {
  installationEndsWith(0)
  const quit = vi.fn(async () => {})
  await new SystemInstaller({ quit }).install('/updates/studio.deb')
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe(`${folder}/apt-get install --yes /updates/studio.deb\n`)
  expect(quit).toHaveBeenCalledWith({ relaunch: true })
})

test.runIf(process.platform === 'linux').each([
  { code: 126, message: 'permission' },
  { code: 100, message: 'dpkg is locked' },
])('an installation that ends with $code leaves the program running', async ({ code, message }) => {
  installationEndsWith(code)
  const quit = vi.fn(async () => {})
  await expect(new SystemInstaller({ quit }).install('/updates/studio.deb')).rejects.toThrow(message)
  expect(quit).not.toHaveBeenCalled()
})
