import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { type CatalogueVoice, DEFAULT_VOICE_CATALOG } from '#schema/production/voice-catalogue'
import { type BlobFile, hashFile, storeBlobBytes } from './blob-files'
import type { BlobStore } from './blob-store'
import type { StoreCore } from './store-core'

/** Keeps the recordings of the built-in voices in the store, readable for whoever is active. */
export class DefaultVoices {
  readonly #core: StoreCore
  readonly #blobs: BlobStore
  readonly #characters: { repairAutomaticVoiceProfiles(): number }

  constructor(core: StoreCore, blobs: BlobStore, characters: { repairAutomaticVoiceProfiles(): number }) {
    this.#core = core
    this.#blobs = blobs
    this.#characters = characters
    core.onAccessChange(() => this.#share())
  }

  /** A recording that is missing or damaged costs only its own voice. */
  async initializeDefaultVoiceAssets(defaultVoiceRoot: string): Promise<void> {
    for (const voice of DEFAULT_VOICE_CATALOG) {
      try {
        this.#record(voice, await this.#storeSample(join(defaultVoiceRoot, voice.relativePath), voice))
      } catch (error) {
        console.error(`[TovanStudio][default-voices] ${voice.id} is not available.`, error)
      }
    }
    this.#share()
    this.#characters.repairAutomaticVoiceProfiles()
  }

  async #storeSample(samplePath: string, { id, sampleBlobHash }: CatalogueVoice): Promise<BlobFile> {
    if (`sha256:${await hashFile(samplePath)}` !== sampleBlobHash) throw new Error(`Built-in voice ${id} failed its content hash check.`)
    return storeBlobBytes(this.#core.assetRoot, await readFile(samplePath), extname(samplePath).toLowerCase())
  }

  #record({ id, name, gender, mimeType }: CatalogueVoice, { blobHash, sizeBytes, filePath }: BlobFile): void {
    const generationSource = {
      source: 'built_in_voice',
      voiceProfileId: id,
      voiceName: name,
      gender,
      catalogId: 'tovan-studio-default-voices-v1',
    }
    this.#core.write(() => {
      this.#core.repositories.worlds.ensureAssetBlob({ blobHash, kind: 'audio', mimeType, sizeBytes, generationSource })
      this.#blobs.registerAssetFilePath(blobHash, filePath)
    }, 'none')
  }

  /** The workspace of the folder comes first, then the account's own. */
  #share(): void {
    const [workspaceId] = this.#core.accessibleWorkspaceIds()
    if (workspaceId === undefined) return
    const stored = this.#blobs.getAssetBlobRows(DEFAULT_VOICE_CATALOG.map(({ sampleBlobHash }) => sampleBlobHash))
    this.#core.write(() => {
      for (const hash of stored.keys()) this.#core.blobReferences.bindBlobToWorkspace(hash, workspaceId, 'stored_asset', hash)
    }, 'none')
  }
}
