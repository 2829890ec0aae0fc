import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createQueue, isMissingFile, replacePrivateFile } from '../private-files'
import type { SecureStrings } from './secure-strings'

/** One encrypted text in a file that only its owner may read. Its operations run in turn, so an older text never lands last. */
export class SecureFile {
  readonly path: string
  readonly #strings: SecureStrings
  readonly #inTurn = createQueue()

  constructor(path: string, strings: SecureStrings) {
    this.path = path
    this.#strings = strings
  }

  isAvailable(): Promise<boolean> {
    return this.#strings.isAvailable()
  }

  /** Nothing when there is no file. Fails when it cannot be decrypted. */
  read(): Promise<string | undefined> {
    return this.#inTurn(async () => {
      try {
        return await this.#strings.decrypt(await readFile(this.path))
      } catch (error) {
        if (isMissingFile(error)) return undefined
        throw error
      }
    })
  }

  write(text: string): Promise<void> {
    return this.#inTurn(async () => {
      await mkdir(dirname(this.path), { recursive: true, mode: 0o700 })
      await replacePrivateFile(this.path, await this.#strings.encrypt(text))
    })
  }

  remove(): Promise<void> {
    return this.#inTurn(() => rm(this.path, { force: true }))
  }
}
