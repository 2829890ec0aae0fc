import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { MemoryKeychain, SecureStrings } from '../platform/secure-strings'
import { ByokKeyStore, type ByokKeyStoreDeps } from './byok-key-store'

/** A real key store in a folder of its own, for the running test. It sees no environment but the given one. */
export function testKeyStore(deps: Partial<ByokKeyStoreDeps> = {}): ByokKeyStore {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-keys-'))
  // Windows keeps a folder while one of its files is still open.
  onTestFinished(() => rm(userDataFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }))
  return new ByokKeyStore({
    userDataFolder,
    secureStrings: new SecureStrings(new MemoryKeychain()),
    env: {},
    clients: {
      fetch,
      textTokenLimitParam: (_config, tokens) => ({ max_tokens: tokens }),
      listMediaModels: () => Promise.reject(new Error('This test has no media catalogue.')),
    },
    ...deps,
  })
}
