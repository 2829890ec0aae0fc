import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { setImmediate } from 'node:timers/promises'
import { toTexts } from '#schema/record-reading'
import type { StoreCore } from '../store-core'

const SETTING_PREFIX = 'packages.arriving_files.'
const REMOVED_AT_A_TIME = 100

/** The files that packages bring, as long as no record names them: an import that the program's end cuts off leaves none behind. */
export class ArrivingFiles {
  readonly #core: StoreCore
  #removal: Promise<void> | undefined

  constructor(core: StoreCore) {
    this.#core = core
  }

  /** Notes those of the paths at which nothing lies yet while the work writes them. When it fails, they go. */
  async during<Result>(paths: readonly string[], work: () => Promise<Result>): Promise<Result> {
    // The same package may be on its way again.
    await this.removeLeftOver()
    const { settings } = this.#core.repositories
    const isThere = await Promise.all(
      paths.map((path) =>
        access(path).then(
          () => true,
          () => false,
        ),
      ),
    )
    const newPaths = paths.filter((_path, at) => !isThere[at])
    const key = SETTING_PREFIX + randomUUID()
    settings.setJson(key, newPaths)
    try {
      return await work()
    } catch (error) {
      this.#removeUnregistered(newPaths)
      throw error
    } finally {
      settings.delete(key)
    }
  }

  /** Of imports that an earlier run of the program didn't finish. */
  removeLeftOver(): Promise<void> {
    this.#removal ??= this.#removeLeftOver()
    return this.#removal
  }

  async #removeLeftOver(): Promise<void> {
    const { settings } = this.#core.repositories
    for (const { key, value } of settings.readByPrefix(SETTING_PREFIX)) {
      const paths = toTexts(value)
      for (let start = 0; start < paths.length; start += REMOVED_AT_A_TIME) {
        this.#removeUnregistered(paths.slice(start, start + REMOVED_AT_A_TIME))
        await setImmediate()
      }
      settings.delete(key)
    }
  }

  /** Another import or a generation may have stored the same bytes meanwhile. */
  #removeUnregistered(paths: readonly string[]): void {
    const registered = this.#core.db.prepare('SELECT 1 FROM asset_files WHERE file_path = ?')
    for (const path of paths) if (!registered.get(path)) rmSync(path, { force: true })
  }
}
