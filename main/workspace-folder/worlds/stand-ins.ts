import type { CharacterRecord, SceneRecord } from '#schema/records/world'
import type { WrittenWorldBundle } from '#schema/worlds/read-world-bundle'
import { type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { deriveId } from '../../db'
import type { LocalStore } from '../../store'
import { imageExtensions } from '../formats'
import { listPictured } from './shared-pictures'
import { imageFolderName } from './world-images'

/** From the making of an asset until it has its picture. */
const MAKING_MS = 1000

/** From this the id of an asset is derived that is made for a picture in the folder. */
export function sourceOf(worldId: string, relativePath: string, blobHash: string): string[] {
  return [worldId, relativePath, blobHash]
}

/** Whether an asset has nothing but its name and the picture that it was made with. */
export function isUntouched(asset: CharacterRecord | SceneRecord): boolean {
  const isBare = 'dna' in asset ? Object.keys(asset.dna).length === 0 : !asset.description
  return isBare && Date.parse(asset.updatedAt) - Date.parse(asset.createdAt) < MAKING_MS
}

/**
 * The assets that were made for pictures before it was known whose those are, and on which nobody has worked, each with the one whose picture
 * it is. Of two computers each may know one of them.
 */
export function findStandIns(versions: readonly WrittenWorldBundle[]): IdMap {
  const assets = versions.flatMap(({ characters, scenes, props }) => [...characters, ...scenes, ...props])
  const worked = new Set(assets.flatMap((asset) => (isUntouched(asset) ? [] : asset.id)))
  const candidates = new Set(assets.flatMap(({ id }) => (worked.has(id) ? [] : id)))
  const found = new Map<string, string>()
  for (const bundle of versions) {
    for (const { kind, entityId, title, blobHashes } of candidates.size > 0 ? listPictured(bundle) : []) {
      for (const blobHash of blobHashes) {
        for (const extension of imageExtensions) {
          const relativePath = `${imageFolderName(kind)}/${title}${extension}`
          const id = deriveId(kind, sourceOf(bundle.world.id, relativePath, blobHash))
          if (id !== entityId && candidates.has(id)) found.set(id, entityId)
        }
      }
    }
  }
  return new Map([...found].filter(([, owner]) => !found.has(owner)))
}

export function withoutAssets<Bundle extends Pick<WrittenWorldBundle, 'characters' | 'scenes' | 'props'>>(
  bundle: Bundle,
  gone: IdMap,
): Bundle {
  const isLeft = ({ id }: { id: string }) => !gone.has(id)
  const { characters, scenes, props } = bundle
  return { ...bundle, characters: characters.filter(isLeft), scenes: scenes.filter(isLeft), props: props.filter(isLeft) }
}

/** What refers to the stand-ins on a canvas then refers to the assets themselves. */
export function redirectCanvases({ canvas, projects, repositories }: LocalStore, standIns: IdMap): void {
  if (standIns.size === 0) return
  const projectIds = projects.listProjects().map(({ id }) => id)
  for (const { projectId, document } of repositories.canvasDocuments.listNaming(projectIds, [...standIns.keys()]))
    canvas.saveCanvasDocument(projectId, rewriteJsonValue(document, standIns))
}
