import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { type CatalogueVoice, DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { blobFilePath, type BlobFile, storeBlobBytes } from '../blobs/blob-files'
import type { BlobStore } from '../blobs/blob-store'
import type { StoreCore } from '../store-core'

/** Keeps the recordings of the built-in voices in the store, readable for whoever is active. */
export class DefaultVoices {
  readonly #core: StoreCore
  readonly #blobs: BlobStore
  readonly #characters: { repairAutomaticVoiceProfiles(): number }

  constructor(core: StoreCore, blobs: BlobStore, characters: { repairAutomaticVoiceProfiles(): number }) {
    this.#core = core
    this.#blobs = blobs
    this.#characters = characters
    core.onAccessChange(() => this.share())
  }

  /** A recording that is missing or damaged costs only its own voice. */
  async initializeDefaultVoiceAssets(defaultVoiceRoot: string): Promise<void> {
    const samples = await Promise.allSettled(DEFAULT_VOICE_CATALOG.map((voice) => this.#storeSample(defaultVoiceRoot, voice)))
    this.#core.write(() => {
      for (const [index, sample] of samples.entries()) {
        const voice = DEFAULT_VOICE_CATALOG[index]!
        if (sample.status === 'fulfilled') this.#record(voice, sample.value)
        else console.error(`[TovanStudio][default-voices] ${voice.id} is not available.`, sample.reason)
      }
    }, 'none')
    this.share()
    this.#characters.repairAutomaticVoiceProfiles()
  }

  async #storeSample(defaultVoiceRoot: string, { id, relativePath, sampleBlobHash }: CatalogueVoice): Promise<BlobFile> {
    const sample = join(defaultVoiceRoot, relativePath)
    const extension = extname(relativePath).toLowerCase()
    const filePath = blobFilePath(this.#core.assetRoot, sampleBlobHash, extension)
    // Reading all of them again would hold up every start.
    const [{ size: sizeBytes }, stored] = await Promise.all([stat(sample), stat(filePath).catch(() => null)])
    if (stored?.size === sizeBytes) return { blobHash: sampleBlobHash, sizeBytes, filePath }

    const bytes = await readFile(sample)
    const hash = createHash('sha256').update(bytes).digest('hex')
    if (`sha256:${hash}` !== sampleBlobHash) throw new Error(`Built-in voice ${id} failed its content hash check.`)
    return storeBlobBytes(this.#core.assetRoot, bytes, extension)
  }

  #record({ id, name, gender, mimeType }: CatalogueVoice, { blobHash, sizeBytes, filePath }: BlobFile): void {
    const generationSource = {
      source: 'built_in_voice',
      voiceProfileId: id,
      voiceName: name,
      gender,
      catalogId: 'tovan-studio-default-voices-v1',
    }
    this.#core.repositories.worlds.ensureAssetBlob({ blobHash, kind: 'audio', mimeType, sizeBytes, generationSource })
    this.#blobs.registerAssetFilePath(blobHash, filePath)
  }

  /** With the first workspace in reach: that of the folder, else the account's own, or the only one that a remote assistant sees. */
  share(): void {
    const [workspaceId] = this.#core.accessibleWorkspaceIds()
    if (workspaceId === undefined) return
    const stored = this.#blobs.getAssetBlobRows(DEFAULT_VOICE_CATALOG.map(({ sampleBlobHash }) => sampleBlobHash))
    this.#core.write(() => {
      for (const hash of stored.keys()) this.#core.blobReferences.bindBlobToWorkspace(hash, workspaceId, 'stored_asset', hash)
    }, 'none')
  }
}
