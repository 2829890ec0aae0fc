import type { SecureStrings } from '../platform/secure-strings'

export type SecureStorage = Pick<SecureStrings, 'isAvailable' | 'encrypt' | 'decrypt'>

const NO_KEYCHAIN = 'SECURE_CREDENTIAL_STORAGE_UNAVAILABLE'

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
    if (!(await this.isAvailable())) throw codedError(NO_KEYCHAIN, 'Secure credential storage is not available on this machine.')
  }

  async encrypt(secret: string): Promise<string> {
    return Buffer.from(await this.#storage.encrypt(secret)).toString('base64')
  }

  async decryptStoredSecret(stored: string, label: string): Promise<string> {
    if (!(await this.isAvailable())) {
      throw codedError(
        NO_KEYCHAIN,
        `Saved ${label} key cannot be decrypted because secure credential storage is unavailable. Open TovanStudio and re-save the key in Settings.`,
      )
    }
    try {
      return await this.#storage.decrypt(Buffer.from(stored, 'base64'))
    } catch (cause) {
      const message = `Saved ${label} key cannot be decrypted by this TovanStudio app. Re-save the key in Settings.`
      throw codedError('PROVIDER_CONFIG_MISSING', message, { cause })
    }
  }

  async safelyDecryptStoredSecret(stored: string | undefined): Promise<string | undefined> {
    return stored ? this.decryptStoredSecret(stored, '').catch(() => undefined) : undefined
  }
}

const codedError = (code: string, message: string, options?: ErrorOptions) => Object.assign(new Error(message, options), { code })
