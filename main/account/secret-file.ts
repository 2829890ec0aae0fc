import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { replacePrivateFile } from '../platform/private-files'
import type { SecureStrings } from '../platform/secure-strings'

/** A JSON file of the user alone, whose secret fields are encrypted and in Base64. Its owner keeps its changes in order. */
export class SecretFile {
  readonly #path: string
  readonly #secureStrings: SecureStrings

  constructor(path: string, secureStrings: SecureStrings) {
    this.#path = path
    this.#secureStrings = secureStrings
  }

  canEncrypt(): Promise<boolean> {
    return this.#secureStrings.isAvailable()
  }

  async encrypt(text: string): Promise<string> {
    return Buffer.from(await this.#secureStrings.encrypt(text)).toString('base64')
  }

  decrypt(field: string): Promise<string> {
    return this.#secureStrings.decrypt(Buffer.from(field, 'base64'))
  }

  async read(): Promise<JsonRecord> {
    return toRecord(JSON.parse(await readFile(this.#path, 'utf8')))
  }

  async write(record: object): Promise<void> {
    await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
    await replacePrivateFile(this.#path, JSON.stringify(record))
  }

  remove(): Promise<void> {
    return rm(this.#path, { force: true })
  }
}
