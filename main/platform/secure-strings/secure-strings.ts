import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Keeps one secret text of this program where only the current user of the operating system gets at it. */
export interface Keychain {
  /** Null when nothing is kept yet. Fails when the keychain is missing, locked or refused. */
  read(): Promise<string | null>
  write(secret: string): Promise<void>
}

export class SecureStringsError extends Error {
  readonly code: 'unavailable' | 'unreadable'
  constructor(code: SecureStringsError['code'], message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** Stored texts begin with it. Version 1 goes on with the nonce, the tag and the text, encrypted with AES-256-GCM. */
const VERSION = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16
const KEY_BYTES = 32

/** Encrypts texts with a key that is kept in the operating system's keychain. Without a keychain nothing can be encrypted. */
export class SecureStrings {
  readonly #keychain: Keychain
  #key: Promise<Buffer> | null = null

  constructor(keychain: Keychain) {
    this.#keychain = keychain
  }

  async isAvailable(): Promise<boolean> {
    try {
      await this.#loadKey()
      return true
    } catch {
      return false
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const key = await this.#loadKey()
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), encrypted])
  }

  async decrypt(stored: Uint8Array): Promise<string> {
    const key = await this.#loadKey()
    try {
      if (stored[0] !== VERSION) throw new Error(`Unknown version ${stored[0]}`)
      const [textStart, tagStart] = [1 + NONCE_BYTES + TAG_BYTES, 1 + NONCE_BYTES]
      const cipher = createDecipheriv('aes-256-gcm', key, stored.subarray(1, tagStart), { authTagLength: TAG_BYTES })
      cipher.setAuthTag(stored.subarray(tagStart, textStart))
      return Buffer.concat([cipher.update(stored.subarray(textStart)), cipher.final()]).toString('utf8')
    } catch (error) {
      throw new SecureStringsError('unreadable', 'The stored text cannot be decrypted with the key of this machine.', { cause: error })
    }
  }

  /** Asks the keychain once: a user who refuses to unlock it must not be asked again at every use. */
  #loadKey(): Promise<Buffer> {
    this.#key ??= this.#readOrCreateKey()
    return this.#key
  }

  async #readOrCreateKey(): Promise<Buffer> {
    try {
      let secret = await this.#keychain.read()
      if (secret === null) {
        await this.#keychain.write(randomBytes(KEY_BYTES).toString('base64'))
        // Another process may have written its own key at the same moment: what the keychain holds now counts for both.
        secret = await this.#keychain.read()
      }
      const key = Buffer.from(secret ?? '', 'base64')
      if (key.length !== KEY_BYTES) throw new Error('The keychain gave no usable key.')
      return key
    } catch (error) {
      throw new SecureStringsError('unavailable', 'The keychain of the operating system is not available.', { cause: error })
    }
  }
}
