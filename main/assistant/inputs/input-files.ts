/*
 * Holds the lookups that the input code shares, where a missing project, attachment or file ends
 * in an error code instead of null, and the writer for input blobs. The style test is a function
 * over hashes gathered beforehand, so callers can apply it to many files without reading the
 * worlds again.
 */
import { isBundledStyleImage, isGenerationStyleReference } from '#schema/production/styles/style-images'
import { collectWorldStyleReferenceBlobHashes } from '#schema/production/styles/world-style'
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { LocalProject } from '#schema/records/project'
import type { LocalStore } from '../../store'

/** A look reaches models as text. Its pictures are never an input. */
export type IsStyleImage = (blobHash: string) => boolean

/** Reads all worlds, so one operation asks for it once. */
export function assistantStyleImages(store: LocalStore): IsStyleImage {
  // A world that is listed but can't be read adds nothing.
  const bundles = store.worlds.listWorlds().flatMap(({ id }) => store.worlds.getWorld(id) ?? [])
  // Style pictures come from two places: the references in a world's style, and its assets whose
  // role marks them so. An asset without a `role` field is judged by its kind.
  const hashes = new Set(
    bundles.flatMap(({ world, sharedAssets, characterAssets, sceneAssets, propAssets }) => [
      ...collectWorldStyleReferenceBlobHashes(world.style),
      ...[...sharedAssets, ...characterAssets, ...sceneAssets, ...propAssets]
        .filter((asset) => isGenerationStyleReference({ referenceRole: 'role' in asset ? asset.role : asset.kind }))
        .map(({ blobHash }) => blobHash),
    ]),
  )
  return (blobHash) => hashes.has(blobHash) || isBundledStyleImage({ blobHash })
}

/**
 * The caller picks the code: the cache reports a project that has left the list as changed access.
 */
export function requireListedProject(store: LocalStore, projectId: string, code = 'AGENT_INPUT_UNAVAILABLE'): LocalProject {
  const project = store.projects.listProjects().find(({ id }) => id === projectId)
  if (!project) throw new Error(code)
  return project
}

/** With a `blobHash`, the stored input must still be that file. */
export function requireAttachment(store: LocalStore, projectId: string, { id, blobHash }: { id: string; blobHash?: string }) {
  const stored: AssistantAttachment | null = store.assistant.getAssistantInput(projectId, id)
  if (!stored || (blobHash !== undefined && stored.blobHash !== blobHash)) throw new Error('AGENT_INPUT_UNAVAILABLE')
  return stored
}

export function requireInputFile(store: LocalStore, blobHash: string | undefined, isStyleImage?: IsStyleImage) {
  // An absent hash, a style picture and a missing file fail alike. Without `isStyleImage`, style
  // pictures aren't filtered.
  const file = blobHash && !isStyleImage?.(blobHash) ? store.blobs.getAssetFile(blobHash) : null
  if (!file) throw new Error('AGENT_INPUT_UNAVAILABLE')
  return file
}

export interface InputBlob {
  kind: string
  mimeType: string
  fileName: string
}

/** From the path of a file, or from bytes. */
export function storeInputBlob(store: LocalStore, content: string | Uint8Array, blob: InputBlob) {
  // Keeps the dot, so "Clip.MP4" gives ".mp4". The name must have one, since lastIndexOf would
  // otherwise give -1 and leave just the last character.
  const extension = blob.fileName.slice(blob.fileName.lastIndexOf('.')).toLowerCase()
  const asset = { ...blob, extension, width: null, height: null, durationSeconds: null, generationSource: { source: 'assistant_input' } }
  return typeof content === 'string'
    ? store.blobs.writeAssetFromFile(content, asset)
    : store.blobs.writeAssetBuffer({ ...asset, data: content })
}
