import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { emptyStore, type KeyDocument } from './key-document'
import { parseKeyDocument } from './parse-key-document'
import { createQueue, isMissingFile, replacePrivateFile } from '../platform/private-files'

/** The key document on disk. Every operation reads it afresh. */
export class KeyFile {
  readonly #path: string
  readonly #inTurn = createQueue()

  constructor(path: string) {
    this.#path = path
  }

  async readStore(): Promise<KeyDocument> {
    return (await this.#read()) ?? emptyStore()
  }

  /** One change at a time, or overlapping saves would lose keys. Nothing is written when `edit` fails or changes nothing. */
  change<Result>(edit: (document: KeyDocument) => Result | Promise<Result>): Promise<Result> {
    return this.#inTurn(async () => {
      const known = await this.#read()
      const document = known ?? emptyStore()
      const before = serialize(document)
      const result = await edit(document)
      const after = serialize(document)
      if (after === before) return result
      // It may be that of a later version of the program, with all the user's keys.
      if (!known) await copyFile(this.#path, `${this.#path}.unknown-${Date.now()}`)
      await mkdir(dirname(this.#path), { recursive: true })
      await replacePrivateFile(this.#path, after)
      return result
    })
  }

  /** Null when the file holds something unknown, or is damaged: the user must be able to enter the keys again. */
  async #read(): Promise<KeyDocument | null> {
    try {
      return parseKeyDocument(JSON.parse(await readFile(this.#path, 'utf8')))
    } catch (error) {
      if (isMissingFile(error)) return emptyStore()
      if (error instanceof SyntaxError) return null
      throw error
    }
  }
}

function serialize(document: KeyDocument): string {
  return JSON.stringify(document, null, 2)
}
