import type { AsyncEntry } from '@napi-rs/keyring'
import type { Keychain } from './secure-strings'

/**
 * The keychain of macOS, the credential store of Windows, or the Secret Service of a Linux desktop. The service names the
 * program: builds with different names keep different keys.
 */
export class SystemKeychain implements Keychain {
  readonly #service: string

  constructor(service: string) {
    this.#service = service
  }

  async read(): Promise<string | null> {
    return (await this.#entry()).getPassword()
  }

  async write(secret: string): Promise<void> {
    await (await this.#entry()).setPassword(secret)
  }

  async #entry(): Promise<AsyncEntry> {
    const { AsyncEntry } = await loadPackage()
    // Without the option a Linux machine without a keychain falls back to a store that a restart empties.
    return new AsyncEntry(this.#service, 'secure strings', { linux: { store: 'secret-service' } })
  }
}

/** Not at the start: its native part needs a library that a fresh Windows lacks, and the studio works without a keychain. */
function loadPackage(): Promise<typeof import('@napi-rs/keyring')> {
  return import('@napi-rs/keyring').catch((error: unknown) => {
    const cure = process.platform === 'win32' ? ` This may help: winget install Microsoft.VCRedist.2015+.${process.arch}` : ''
    console.warn(`[TovanStudio][keychain] The keychain can't be used.${cure}`, error)
    throw error
  })
}
