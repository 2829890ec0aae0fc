import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isOfficialOpenRouterUrl } from '#schema/generation/media-api-address'
import type { MediaCapability, MediaProtocol, MediaProviderId } from '#schema/generation/own-key-providers'
import type { MediaProviderConfig } from '#schema/generation/provider-configs'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { failureMessage } from '#schema/generation/technical-message'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { isDriveFull, measureFreeBytes } from '../platform/free-space'
import { isMissingFile, replacePrivateFile } from '../platform/private-files'
import type { SecureStorage } from './stored-secrets'

/** All that is needed to finish a paid task after a restart without submitting it again. Its id is the task id that the interface sees. */
export interface MediaTaskReceipt<Input = object, Result = object> {
  version: 1
  id: string
  capability: MediaCapability
  protocol: MediaProtocol
  /** As it was at the submission. The keys are blanked once the result is stored. */
  config: MediaProviderConfig
  input: Input
  /** The provider's id of the task. */
  remoteId?: string
  resultPath?: string
  /** An answer that holds the image, until that is stored. */
  imagePayload?: JsonRecord
  /** Of an image whose provider forgets it: who made it, and from what. */
  origin?: ImageOrigin
  result?: Result
}

export type ImageOrigin = Pick<GeneratedImageAsset, 'provider' | 'model' | 'prompt' | 'generationSource'>

/** Such an id is safe to use as a file name. */
export function isMediaTaskId(value: unknown): value is string {
  return typeof value === 'string' && /^media-(image|video)-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(value)
}

/** One file for each receipt. It is encrypted, but for that of a kept image: no key is in it, and it is needed without a keychain, too. */
export class MediaTaskStore {
  readonly #folder: string
  readonly #storage: SecureStorage
  /** Side by side: a paid task that waited for the receipts of others would be lost if the studio ended meanwhile. */
  readonly #writes = new Set<Promise<void>>()
  #clearing: Promise<void> = Promise.resolve()
  readonly #openedAt = Date.now()
  /** Paid images for which the drive had no room. They exist nowhere else. */
  readonly #unwritten = new Map<string, MediaTaskReceipt<unknown, unknown>>()
  #finishing: Promise<void> | undefined

  constructor(folder: string, storage: SecureStorage) {
    this.#folder = folder
    this.#storage = storage
  }

  async create<Input, Result = object>(capability: MediaCapability, protocol: MediaProtocol, config: MediaProviderConfig, input: Input) {
    const id = `media-${capability}-${randomUUID()}`
    const receipt: MediaTaskReceipt<Input, Result> = { version: 1, id, capability, protocol, config, input }
    await this.#write(receipt, 'new')
    return receipt
  }

  /** A receipt that was cleared is never written back. */
  async write(receipt: MediaTaskReceipt<unknown, unknown>): Promise<void> {
    this.#unwritten.delete(receipt.id)
    try {
      await this.#write(receipt, 'existing')
    } catch (error) {
      if (receipt.imagePayload && isDriveFull(error)) this.#unwritten.set(receipt.id, receipt)
      throw error
    }
  }

  /** For an image that its provider has forgotten, and that can't be stored now. Gives the id by which it is fetched later. */
  async keepImage(model: string, input: object, imagePayload: JsonRecord, origin: ImageOrigin): Promise<string> {
    const id = `media-image-${randomUUID()}`
    const config = { imageModel: model, apiKey: '', baseUrl: '' } as MediaProviderConfig
    const receipt: MediaTaskReceipt = {
      version: 1,
      id,
      capability: 'image',
      protocol: 'openai-compatible',
      config,
      input,
      imagePayload,
      origin,
    }
    await this.#write(receipt, 'new').catch(() => this.#unwritten.set(id, receipt))
    return id
  }

  /** In bytes; none as long as an image that is paid for finds no room. */
  async measureRoom(): Promise<number> {
    for (const receipt of this.#unwritten.values()) {
      const isWritten = await this.#write(receipt, 'new').then(
        () => true,
        () => false,
      )
      if (!isWritten) return 0
      this.#unwritten.delete(receipt.id)
    }
    return measureFreeBytes(dirname(this.#folder))
  }

  async read<Input = object, Result = object>(id: string, capability: MediaCapability): Promise<MediaTaskReceipt<Input, Result>> {
    if (!isMediaTaskId(id) || capabilityOf(id) !== capability) throw new Error('Invalid media recovery receipt.')
    const unwritten = this.#unwritten.get(id)
    if (unwritten) return unwritten as MediaTaskReceipt<Input, Result>
    // An unlocked keychain gives it back, and with it the paid result.
    if (existsSync(join(this.#folder, id))) await this.#requireStorageFor([id])
    await this.#finishInterruptedWrites()
    try {
      const receipt = await this.#readFile<Input, Result>(id)
      if (receipt.version === 1 && receipt.id === id && receipt.capability === capability && isRecord(receipt.config)) return receipt
      throw new Error('The file holds another receipt.')
    } catch (cause) {
      const message =
        '[PROVIDER_CONFIG_MISSING] Original media task credentials are unavailable or were cleared. No new task was submitted.'
      // As a provider says of a task that it no longer has: nothing else leads to this one.
      throw Object.assign(new Error(message, { cause }), { status: 410 })
    }
  }

  /**
   * Deletes the receipts of a capability and a provider; of all, where one is left out. While the keychain is locked nobody can say
   * whose a receipt is, and another provider's leads to what the user has paid for: it fails then.
   */
  clear(capability?: MediaCapability, provider?: MediaProviderId): Promise<void> {
    const writes = [...this.#writes]
    const cleared = this.#clearing.then(async () => {
      await Promise.allSettled(writes)
      await this.#finishInterruptedWrites()
      const names = await this.#listFiles()
      const ids = names.filter((id) => isMediaTaskId(id) && (!capability || capabilityOf(id) === capability))
      if (provider) await this.#requireStorageFor(ids)
      for (const id of ids) {
        // One that can't be read may hold the key too, and is of no use to anybody.
        const owner = provider && (await this.read(id, capabilityOf(id)).then(ownerOf, () => provider))
        if (owner !== provider) continue
        this.#unwritten.delete(id)
        await rm(join(this.#folder, id), { force: true })
      }
    })
    this.#clearing = cleared.catch(() => {})
    return cleared
  }

  async #write(receipt: MediaTaskReceipt<unknown, unknown>, file: 'new' | 'existing'): Promise<void> {
    const write = this.#clearing.then(() => this.#writeFile(receipt, file))
    this.#writes.add(write)
    await write.finally(() => this.#writes.delete(write))
  }

  /**
   * The studio may have ended while a receipt was being replaced, and the new one, which alone may know the paid task, lies
   * whole beside the old one.
   */
  #finishInterruptedWrites(): Promise<void> {
    this.#finishing ??= this.#finishWrites().catch((error: unknown) => {
      this.#finishing = undefined
      console.warn('[generation] Receipts that were being written when the studio ended could not be read.', failureMessage(error))
    })
    return this.#finishing
  }

  async #finishWrites(): Promise<void> {
    const unfinished = (await this.#listFiles()).filter((name) => name.endsWith('.tmp'))
    await this.#requireStorageFor(unfinished)
    for (const name of unfinished) {
      const [path, [id = '']] = [join(this.#folder, name), name.split('.')]
      if (Math.floor((await stat(path)).mtimeMs) > this.#openedAt) continue
      const isWhole = await this.#readFile(name).then(
        (receipt) => receipt.id === id,
        () => false,
      )
      // Nothing was submitted before the first one had its name.
      if (isWhole && existsSync(join(this.#folder, id))) await rename(path, join(this.#folder, id))
      else await rm(path, { force: true })
    }
  }

  #listFiles(): Promise<string[]> {
    return readdir(this.#folder).catch((error) => (isMissingFile(error) ? [] : Promise.reject(error)))
  }

  async #readFile<Input, Result>(name: string): Promise<MediaTaskReceipt<Input, Result>> {
    const content = await readFile(join(this.#folder, name))
    return JSON.parse(isPlain(content) ? content.toString() : await this.#storage.decrypt(content)) as MediaTaskReceipt<Input, Result>
  }

  async #writeFile(receipt: MediaTaskReceipt<unknown, unknown>, file: 'new' | 'existing') {
    if (!isMediaTaskId(receipt.id)) throw new Error('Invalid media recovery receipt.')
    if (!receipt.origin) await this.#requireStorage()
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    const path = join(this.#folder, receipt.id)
    if (file === 'existing' && !existsSync(path)) throw new Error('[PROVIDER_CONFIG_MISSING] Media task credentials were cleared.')
    const content = JSON.stringify(receipt)
    await replacePrivateFile(path, receipt.origin ? content : await this.#storage.encrypt(content))
  }

  async #requireStorageFor(names: readonly string[]): Promise<void> {
    for (const name of names) if (!isPlain(await readFile(join(this.#folder, name)))) return this.#requireStorage()
  }

  async #requireStorage(): Promise<void> {
    if (!(await this.#storage.isAvailable()))
      throw new Error('[SECURE_CREDENTIAL_STORAGE_UNAVAILABLE] Secure media task storage is unavailable.')
  }
}

/** No encrypted text begins like JSON. */
const isPlain = (content: Buffer) => content[0] === '{'.charCodeAt(0)

function capabilityOf(id: string): MediaCapability {
  return id.startsWith('media-image-') ? 'image' : 'video'
}

/** Older receipts don't name their provider. */
function ownerOf({ config, protocol, origin }: MediaTaskReceipt): MediaProviderId | undefined {
  if (origin) return undefined
  return config.mediaProvider ?? (protocol === 'openrouter' && isOfficialOpenRouterUrl(config.baseUrl) ? 'openrouter' : 'kie')
}
