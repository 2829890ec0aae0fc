import { AsyncEntry } from '@napi-rs/keyring'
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
    return this.#entry().getPassword()
  }

  async write(secret: string): Promise<void> {
    await this.#entry().setPassword(secret)
  }

  #entry(): AsyncEntry {
    // Without the option a Linux machine without a keychain falls back to a store that a restart empties.
    return new AsyncEntry(this.#service, 'secure strings', { linux: { store: 'secret-service' } })
  }
}
