import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FixedVideoProviderId } from '#schema/generation/own-key-providers'
import type { VideoProviderConfig } from '#schema/generation/provider-configs'
import { failureMessage } from '#schema/generation/technical-message'
import { isMissingFile, replacePrivateFile } from '../platform/private-files'
import type { SecureStorage } from './stored-secrets'

export interface OrderedVideo {
  provider: FixedVideoProviderId
  config: VideoProviderConfig
}

/** For longer no service keeps a video. */
const KEPT_FOR_MS = 30 * 24 * 60 * 60 * 1000

/** Runs work only while the provider has a key, and lets nobody remove that meanwhile. */
type WhileConfigured = (provider: FixedVideoProviderId, work: () => Promise<void>) => Promise<void>

/**
 * With whom, and with what, videos were ordered that are known only by their provider's own task id. By it they are fetched although
 * the user has chosen another provider, address or key since. One encrypted file for each, in a folder for each provider.
 */
export class OrderedVideos {
  readonly #folder: string
  readonly #storage: SecureStorage
  readonly #whileConfigured: WhileConfigured

  constructor(folder: string, storage: SecureStorage, whileConfigured: WhileConfigured) {
    this.#folder = folder
    this.#storage = storage
    this.#whileConfigured = whileConfigured
  }

  /** Never fails, since the video is paid for. Without it, or without a keychain, the settings of the moment lead to the video. */
  async keep(taskId: string, ordered: OrderedVideo): Promise<void> {
    try {
      if (!(await this.#storage.isAvailable())) return
      const encrypted = await this.#storage.encrypt(JSON.stringify(ordered))
      // The user may have removed the key while the order was on its way.
      await this.#whileConfigured(ordered.provider, async () => {
        const folder = join(this.#folder, ordered.provider)
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await replacePrivateFile(join(folder, toFileName(taskId)), encrypted)
        await removeOld(folder)
      })
    } catch (error) {
      console.warn('[generation] The settings of a paid video could not be kept.', failureMessage(error))
    }
  }

  async find(taskId: string): Promise<OrderedVideo | undefined> {
    for (const folder of await listFolder(this.#folder)) {
      const file = await readFile(join(this.#folder, folder, toFileName(taskId))).catch(() => undefined)
      if (file) return this.#read(file)
    }
    return undefined
  }

  /** The keys go with the provider that they are for. */
  clear(provider: string): Promise<void> {
    return rm(join(this.#folder, provider), { recursive: true, force: true })
  }

  async #read(file: Buffer): Promise<OrderedVideo | undefined> {
    try {
      return JSON.parse(await this.#storage.decrypt(file)) as OrderedVideo
    } catch (error) {
      console.warn('[generation] The settings of a paid video could not be read.', failureMessage(error))
      return undefined
    }
  }
}

const toFileName = (taskId: string) => createHash('sha256').update(taskId).digest('hex')

const listFolder = (folder: string) => readdir(folder).catch((error) => (isMissingFile(error) ? [] : Promise.reject(error)))

async function removeOld(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    if (Date.now() - (await stat(path)).mtimeMs > KEPT_FOR_MS) await rm(path, { force: true })
  }
}
