import type { Keychain } from './secure-strings'

/** For tests: forgotten with the process. */
export class MemoryKeychain implements Keychain {
  #secret: string | null = null

  async read(): Promise<string | null> {
    return this.#secret
  }

  async write(secret: string): Promise<void> {
    this.#secret = secret
  }
}
