import type { SecureStrings } from '../platform/secure-strings'

export type SecureStorage = Pick<SecureStrings, 'isAvailable' | 'encrypt' | 'decrypt'>

/** Secrets as the key document holds them: encrypted, as Base64. A label names a secret in messages. */
export class StoredSecrets {
  readonly #storage: SecureStorage

  constructor(storage: SecureStorage) {
    this.#storage = storage
  }

  isAvailable(): Promise<boolean> {
    return this.#storage.isAvailable()
  }

  async requireSafeStorage(): Promise<void> {
    if (!(await this.isAvailable())) throw new Error('Secure credential storage is not available on this machine.')
  }

  async encrypt(secret: string): Promise<string> {
    return Buffer.from(await this.#storage.encrypt(secret)).toString('base64')
  }

  async decryptStoredSecret(stored: string, label: string): Promise<string> {
    if (!(await this.isAvailable())) {
      throw new Error(
        `Saved ${label} key cannot be decrypted because secure credential storage is unavailable. Open TovanStudio and re-save the key in Settings.`,
      )
    }
    try {
      return await this.#storage.decrypt(Buffer.from(stored, 'base64'))
    } catch (cause) {
      throw new Error(`Saved ${label} key cannot be decrypted by this TovanStudio app. Re-save the key in Settings.`, { cause })
    }
  }

  async safelyDecryptStoredSecret(stored: string | undefined): Promise<string | undefined> {
    return stored ? this.decryptStoredSecret(stored, '').catch(() => undefined) : undefined
  }
}
