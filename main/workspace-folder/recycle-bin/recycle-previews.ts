/*
 * Turns a recycle bin item into what its card shows: names, a few pictures or clips, some text,
 * and the progress of a script. The type guards decide from the snapshot which of these there is
 * to find. Media from projects, nodes and worlds are gathered as loose candidates and pass through
 * selectRecyclePreviewMedia, which sorts them, drops repeats and cuts the list. Snapshots are read
 * field by field with tolerant readers, so a missing field leads to a fallback or an empty
 * preview.
 */
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { type JsonRecord, readRecord, readString, toList, toRecord } from '#schema/record-reading'
import {
  type CanvasNodeTrashSnapshot,
  isCanvasNodeTrashSnapshot,
  isProjectTrashSnapshot,
  isWorldAssetTrashSnapshot,
  isWorldDraftTrashSnapshot,
  isWorldStyleTrashSnapshot,
  isWorldTrashSnapshot,
  type TrashEntry,
  type TrashItemManifest,
} from './trash-item-format'

type PreviewMedium = {
  kind: 'image' | 'video'
  blobHash?: string
  sourceUrl?: string
  posterBlobHash?: string
  alt: string
  createdAt: string
}

const MOST_PREVIEWS = 4
/** A card shows a few lines, and the text may be a whole novel. */
const PREVIEW_TEXT_LENGTH = 2000

/** The item as the recycle bin page shows it. */
export function toRecycleBinItem({ scope, manifest }: Pick<TrashEntry, 'scope' | 'manifest'>): RecycleBinItem {
  const { id, kind, entityId, displayName, originalRelativePath, deletedAt, parentId = null, parentName = null, snapshot } = manifest
  const node = isCanvasNodeTrashSnapshot(snapshot) ? snapshot.window : undefined
  const previewMedia = listPreviewMedia(manifest)
  const isPersonal = scope.workspace.kind === 'personal'
  // The first of the chosen media gives the main picture. A node whose type yields no medium can
  // still show its own imageBlobHash, and without that the field is null.
  return {
    id,
    kind,
    entityId,
    displayName,
    scope: isPersonal ? 'personal' : 'local',
    scopeLabel: isPersonal ? scope.relativeRoot : 'local',
    originalRelativePath,
    deletedAt,
    parentId,
    parentName,
    previewBlobHash: previewMedia[0]?.blobHash ?? readString(node?.data, 'imageBlobHash') ?? null,
    previewMedia,
    previewText: readPreviewText(snapshot)?.slice(0, PREVIEW_TEXT_LENGTH) ?? null,
    previewScript: recycleScriptPreview(node),
    nodeType: readString(node, 'type') ?? null,
  }
}

/** Of a style, or of a clip that was deleted from its storyboard, the words are all there is to see. */
function readPreviewText(snapshot: unknown): string | undefined {
  if (isWorldStyleTrashSnapshot(snapshot)) return snapshot.style.stylePrompt
  const { window, replaced }: Partial<CanvasNodeTrashSnapshot> = isCanvasNodeTrashSnapshot(snapshot) ? snapshot : {}
  if (window?.type === 'text-editor') return readString(window.data, 'text')
  // A node that was deleted in the ordinary way has no “replaced” and gets no text here. With it,
  // but without shotIds, the prompt is shown; with shotIds the shots below are listed, one to a
  // line.
  if (!replaced?.shotIds) return replaced && readString(window?.data, 'prompt')
  const shots = toList(readRecord(window?.data, 'script')?.shots)
  return shots.map((shot) => readString(shot, 'visualDescription', 'finalPrompt') ?? '').join('\n')
}

function listPreviewMedia({ snapshot, displayName, deletedAt }: TrashItemManifest): PreviewMedium[] {
  if (isProjectTrashSnapshot(snapshot)) return selectRecyclePreviewMedia(toList(snapshot.document?.windows).map(recycleWindowPreviewMedia))
  if (isWorldTrashSnapshot(snapshot)) return recycleWorldPreview(snapshot.bundle)
  if (isCanvasNodeTrashSnapshot(snapshot)) return selectRecyclePreviewMedia([recycleWindowPreviewMedia(snapshot.window)])
  // An asset or draft may have had no image, and then has no index. The list stays empty in that
  // case, as it does for a style.
  const index = isWorldAssetTrashSnapshot(snapshot) || isWorldDraftTrashSnapshot(snapshot) ? snapshot.index : undefined
  return index ? [{ kind: 'image', blobHash: index.blobHash, alt: displayName, createdAt: deletedAt }] : []
}

function recycleWindowPreviewMedia(value: unknown): PreviewMedium | undefined {
  const node = toRecord(value)
  const data = toRecord(node.data)
  const generation = readRecord(data, 'imageGeneration')
  // The times of the generation come first, then those of the node's data. The end counts before
  // the start, and without either the node's updatedAt is used.
  const time = (key: string) => readString(generation, key) ?? readString(data, key)
  const labels = {
    alt: readString(data, 'instanceName', 'entityName') ?? readString(node, 'title') ?? readString(data, 'prompt') ?? '',
    createdAt: time('completedAt') ?? time('startedAt') ?? readString(node, 'updatedAt') ?? '',
  }
  if (node.type === 'video-generation') {
    const blobHash = readString(data, 'videoBlobHash')
    // A poster counts only if it was made from the clip now shown. If the node has moved on to
    // clip “v2” while its poster was taken from “v1”, the poster is left out, as it would show the
    // wrong film.
    const posterBlobHash = blobHash && data.videoPosterSourceBlobHash === blobHash ? readString(data, 'videoPosterBlobHash') : undefined
    return { kind: 'video', blobHash, sourceUrl: readString(data, 'resultUrl'), posterBlobHash, ...labels }
  }
  if (node.type !== 'image-generation' && node.type !== 'world-asset') return undefined
  // A picture that merely sets the style says little about the content of the project, so it is no
  // candidate. The mark may be on the data or on the generation.
  if (isRecycleStyleReference(data) || isRecycleStyleReference(generation)) return undefined
  const blobHash = readString(data, 'previewBlobHash', 'imageBlobHash') ?? readString(generation, 'imageBlobHash')
  return { kind: 'image', blobHash, sourceUrl: readString(data, 'previewUrl', 'imageUrl') ?? readString(generation, 'imageUrl'), ...labels }
}

function recycleWorldPreview(bundle: unknown): PreviewMedium[] {
  const records = (...lists: string[]) => lists.flatMap((list) => toList(toRecord(bundle)[list]).map(toRecord))
  // Attachments know their owner by parentId alone, so the names for the alt texts are looked up
  // here.
  const names = new Map(records('characters', 'scenes', 'props').map((entity) => [entity.id, readString(entity, 'name')]))
  const image = (record: JsonRecord, hashField: string, entityId: unknown): PreviewMedium => ({
    kind: 'image',
    blobHash: readString(record, hashField),
    sourceUrl: readString(record, 'previewUrl'),
    alt: names.get(entityId) ?? '',
    createdAt: readString(record, 'createdAt') ?? '',
  })
  // Attachments without a hash or an address are dropped before “covered” is built. Otherwise an
  // empty one would keep its character's primary sheet from standing in.
  const attachments = records('characterAssets', 'sceneAssets', 'propAssets').filter(
    (attachment) => !isRecycleStyleReference(attachment) && readString(attachment, 'blobHash', 'previewUrl'),
  )
  // A character with a usable attachment is not shown again by its primary sheet. One that has
  // neither a sheet nor an address still passes as a candidate, and falls out in the selection for
  // want of an identity.
  const covered = new Set(attachments.map(({ parentId }) => parentId))
  return selectRecyclePreviewMedia([
    ...attachments.map((attachment) => image(attachment, 'blobHash', attachment.parentId)),
    ...records('characters').map((character) =>
      covered.has(character.id) ? undefined : image(character, 'primarySheetBlobHash', character.id),
    ),
  ])
}

/** The latest few, each medium once. */
function selectRecyclePreviewMedia(candidates: readonly (PreviewMedium | undefined)[]): PreviewMedium[] {
  const chosen = new Map<string, PreviewMedium>()
  // Newest first. ISO times sort as text in the order of time, and a medium without a time has an
  // empty string, which puts it last.
  for (const medium of candidates.flatMap((medium) => medium ?? []).sort((one, other) => other.createdAt.localeCompare(one.createdAt))) {
    const identity = medium.blobHash ?? medium.sourceUrl
    // The first of its identity stays, which after the sorting is the latest. If one hash appears
    // at 10:00 and at 12:00, the entry of 12:00 is kept with its alt text.
    if (identity && !chosen.has(identity)) chosen.set(identity, medium)
  }
  // Cut after the repeats are gone, so that they take up none of the four places.
  return [...chosen.values()].slice(0, MOST_PREVIEWS)
}

function isRecycleStyleReference(value: unknown): boolean {
  const { referenceRole, targetKind, sourceKind } = toRecord(readRecord(value, 'generationSource'))
  // The mark may be a role or a kind, in the generation's source or in the target asset, and any
  // one of them is enough.
  return referenceRole === 'style' || [readRecord(value, 'targetAsset')?.kind, targetKind, sourceKind].includes('style_ref')
}

/** How far the production of a script had come. */
function recycleScriptPreview(node: JsonRecord | undefined): JsonRecord | null {
  const script = node?.type === 'script' ? readRecord(node.data, 'script') : undefined
  if (!script) return null
  const shots = toList(script.shots)
  const assets = [script.characters, script.scenes, script.props].flatMap(toList)
  // “every” is true of an empty list, so the lengths are checked as well. A script with two shots,
  // of which one has a prompt, gives “script” true and “prompts” false.
  return {
    script: shots.length > 0,
    assets: assets.length > 0 && assets.every((asset) => readString(asset, 'imageBlobHash', 'imageUrl')),
    prompts: shots.length > 0 && shots.every((shot) => readString(shot, 'finalPrompt', 'videoPrompt')),
    video: false,
  }
}
