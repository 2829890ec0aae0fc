import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findWorldStylePreset, resolveWorldStyleAnchorPresetId } from '#schema/production/styles/world-style-catalogue'
import { bundledWorldStylePresetSource } from '#schema/production/styles/world-style-resolution'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { AssetIntake } from '../blobs/asset-intake'
import type { BlobStore } from '../blobs/blob-store'
import type { StoreCore } from '../store-core'

export interface StyleAnchorFile {
  anchorPresetId: string
  fileName: string
  base64Data: string
}

export type StoredStyleAnchor = StoredAsset & { presetId: string; anchorPresetId: string }

/** Puts the pictures that ship with the style presets into the store, where worlds can use them. */
export class StylePresetImages {
  readonly #store: StoreCore & { blobs: BlobStore; assets: AssetIntake }
  readonly #imageFolder: string
  readonly #anchors = new Map<string, Promise<StoredStyleAnchor[]>>()

  /** The folder holds `style-presets` with the covers and `style-anchors` with a folder for each selectable preset. */
  constructor(store: StoreCore & { blobs: BlobStore; assets: AssetIntake }, imageFolder: string) {
    this.#store = store
    this.#imageFolder = imageFolder
  }

  /** The cover, which only users ever see. */
  async storeBundledWorldStylePreset(presetId: string): Promise<StoredAsset> {
    if (!findWorldStylePreset(presetId)) throw new Error(`Unknown bundled style preset: ${presetId}`)
    const fileName = `${presetId}.webp`
    const base64Data = await readFile(join(this.#imageFolder, 'style-presets', fileName), 'base64')
    const generationSource = { source: bundledWorldStylePresetSource, presetId }
    return this.#store.assets.storeGeneratedAsset({ kind: 'image', mimeType: 'image/webp', fileName, base64Data, generationSource })
  }

  /** The examples of the style itself, at most three. Each workspace gets them once. */
  storeBundledWorldStylePresetAnchors(presetId: string): Promise<StoredStyleAnchor[]> {
    const key = `${this.#store.creationWorkspace().id}/${presetId}`
    const earlier = this.#anchors.get(key) ?? Promise.resolve(null)
    // Those that no world came to use may have been deleted since.
    const isLeft = ({ blobHash }: StoredAsset) => this.#store.blobs.getAssetFile(blobHash) !== null
    const anchors = earlier.then((stored) => (stored?.every(isLeft) ? stored : this.#storeAnchors(presetId)))
    this.#anchors.set(key, anchors)
    anchors.catch(() => {
      if (this.#anchors.get(key) === anchors) this.#anchors.delete(key)
    })
    return anchors
  }

  async #storeAnchors(presetId: string): Promise<StoredStyleAnchor[]> {
    const files = await readBundledWorldStyleAnchorFiles(join(this.#imageFolder, 'style-anchors'), presetId)
    return Promise.all(
      files.map(async ({ anchorPresetId, base64Data }, index) => {
        const asset = await this.#store.assets.storeGeneratedAsset({
          kind: 'image',
          mimeType: 'image/webp',
          fileName: `${presetId}-style-anchor-${index + 1}.webp`,
          base64Data,
          generationSource: {
            source: 'bundled_world_style_anchor',
            presetId,
            anchorPresetId,
            variant: index + 1,
            referenceRole: 'style',
            contentAuthority: 'medium_only',
          },
        })
        return { ...asset, presetId, anchorPresetId }
      }),
    )
  }
}

/** None for a preset that ships no examples. */
export async function readBundledWorldStyleAnchorFiles(anchorRoot: string, presetId: string): Promise<StyleAnchorFile[]> {
  const anchorPresetId = resolveWorldStyleAnchorPresetId(presetId)
  if (anchorPresetId === undefined) return []
  const folder = join(anchorRoot, anchorPresetId)
  const names = (await readdir(folder)).filter((name) => /\.webp$/i.test(name)).sort()
  if (names.length < 1 || names.length > 3) {
    throw new Error(`Bundled style preset ${presetId} must provide 1-3 style anchors (${anchorPresetId}).`)
  }
  return Promise.all(
    names.map(async (fileName) => {
      const data = await readFile(join(folder, fileName))
      const isWebp = data.length > 12 && data.toString('latin1', 0, 4) === 'RIFF' && data.toString('latin1', 8, 12) === 'WEBP'
      if (!isWebp) throw new Error(`Invalid bundled style anchor: ${anchorPresetId}/${fileName}`)
      return { anchorPresetId, fileName, base64Data: data.toString('base64') }
    }),
  )
}
