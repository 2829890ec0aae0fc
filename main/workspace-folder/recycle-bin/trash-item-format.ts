import { join } from 'node:path'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { OwnReplacedWork } from '#schema/canvas/replaced-work/index'
import { isOneOf, isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import type { DraftAsset } from '#schema/records/draft-asset'
import { isLocalProject, type LocalProject } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import type { WorldAssetDeletionSnapshot } from '../../db'
import type { WorldProjectBinding } from '../../db'
import { hasFormat, hasTexts, pickTexts, type ProjectAsset, readJson, type WorkspaceScope, type WorldAsset } from '../formats'
import { isManifestRelativePath, isPlainName, readManifestPath } from '../paths'

export const itemManifestName = 'item.json'
export const nodeFileName = 'node.json'
export const TRASH_ITEM_KINDS = ['project', 'world', 'node', 'asset'] as const
export type TrashItemKind = (typeof TRASH_ITEM_KINDS)[number]

export interface TrashItemManifest {
  format: 'tovan-workspace-trash-item'
  version: 1
  id: string
  kind: TrashItemKind
  entityId: string
  displayName: string
  scopeRelativeRoot: string
  /** From the workspace root, not from the scope. */
  originalRelativePath: string
  payloadName: string
  deletedAt: string
  parentId?: string
  parentName?: string
  /** What the store needs to take the content back. A stale file has none. */
  snapshot?: unknown
}

/** An item as it lies in the recycle bin. */
export interface TrashEntry {
  manifest: TrashItemManifest
  itemPath: string
  payloadPath: string
  scope: WorkspaceScope
}

export interface ProjectTrashSnapshot {
  type: 'project'
  project: LocalProject
  document: JsonRecord | null
}

export interface WorldTrashSnapshot {
  type: 'world'
  bundle: WorldBundle
  projectBindings?: WorldProjectBinding[]
}

export interface WorldAssetTrashSnapshot {
  type: 'world-asset'
  deletion: WorldAssetDeletionSnapshot
  /** Left out for an asset without an image. */
  index?: WorldAsset
  /** In place of the index, the image whose file was deleted outside the studio. It brings the asset back when it returns. */
  missingImage?: WorldAsset
}

export interface WorldDraftTrashSnapshot {
  type: 'world-draft'
  draft: DraftAsset
  index: WorldAsset
}

export interface WorldStyleTrashSnapshot {
  type: 'world-style'
  style: WorldStyleProfile
}

export interface CanvasNodeTrashSnapshot {
  type: 'canvas-node'
  projectId: string
  window: JsonRecord
  connections: JsonRecord[]
  groups: JsonRecord[]
  files: NodeTrashFile[]
  /** Those that were deleted outside the studio. Each brings the node back when it returns, with whatever it holds by then. */
  missingFiles?: NodeTrashFile[]
  /** The node isn't deleted: the user has replaced what is kept here. */
  replaced?: ReplacedWorkPlace
}

export interface ReplacedWorkPlace extends Pick<OwnReplacedWork, 'shotIds'> {
  /** The node that it comes back into. */
  windowId: string
}

export interface NodeTrashFile {
  payloadName: string
  /** From the project's folder. */
  originalRelativePath: string
  blobHash: string
  /** Left out for the copy of an earlier video. */
  index?: ProjectAsset
}

function parseWorkspaceTrashItemManifest(value: unknown): TrashItemManifest | undefined {
  if (!hasFormat(value, 'tovan-workspace-trash-item')) return undefined
  if (!hasTexts(value, 'id', 'entityId', 'displayName', 'scopeRelativeRoot', 'originalRelativePath', 'deletedAt')) return undefined
  const { id, kind, entityId, displayName, scopeRelativeRoot, originalRelativePath, payloadName, deletedAt } = value
  if (!isOneOf(TRASH_ITEM_KINDS, kind) || !isPlainName(payloadName)) return undefined
  return {
    format: 'tovan-workspace-trash-item',
    version: 1,
    id,
    kind,
    entityId,
    displayName,
    scopeRelativeRoot,
    originalRelativePath: readManifestPath(originalRelativePath),
    payloadName,
    deletedAt,
    ...pickTexts(value, 'parentId', 'parentName'),
    ...('snapshot' in value && { snapshot: readSnapshotPaths(value.snapshot) }),
  }
}

/** The files that a snapshot lists, as any manifest does. */
function readSnapshotPaths(snapshot: unknown): unknown {
  if (!isRecord(snapshot)) return snapshot
  const readFile = (file: unknown): unknown => {
    if (!isRecord(file)) return file
    const next = { ...file }
    for (const field of ['relativePath', 'originalRelativePath'])
      if (typeof file[field] === 'string') next[field] = readManifestPath(file[field])
    if ('index' in file) next.index = readFile(file.index)
    return next
  }
  const next = { ...snapshot }
  for (const field of ['index', 'missingImage']) if (field in snapshot) next[field] = readFile(snapshot[field])
  for (const field of ['files', 'missingFiles']) if (Array.isArray(snapshot[field])) next[field] = snapshot[field].map(readFile)
  return next
}

/** Undefined for a folder that is no item of this scope. Its payload may be missing. */
export async function readTrashEntry(scope: WorkspaceScope, itemPath: string): Promise<TrashEntry | undefined> {
  const manifest = parseWorkspaceTrashItemManifest(await readJson(join(itemPath, itemManifestName)))
  if (manifest?.scopeRelativeRoot !== scope.relativeRoot) return undefined
  return { manifest, itemPath, payloadPath: join(itemPath, manifest.payloadName), scope }
}

/** What a step of the user's has taken out of a node that stays. */
export function readReplacedWork({ manifest: { snapshot } }: TrashEntry): OwnReplacedWork | undefined {
  const { replaced, window }: Partial<CanvasNodeTrashSnapshot> = isCanvasNodeTrashSnapshot(snapshot) ? snapshot : {}
  if (!replaced) return undefined
  const node = { ...(window as CanvasWindow), id: replaced.windowId, data: toRecord(window?.data) }
  return { node, ...(replaced.shotIds && { shotIds: replaced.shotIds }) }
}

export function isProjectTrashSnapshot(value: unknown): value is ProjectTrashSnapshot {
  if (!isOfType(value, 'project')) return false
  return hasTexts(value.project, 'workspaceId') && isLocalProject(value.project) && (value.document === null || isRecord(value.document))
}

export function isWorldTrashSnapshot(value: unknown): value is WorldTrashSnapshot {
  if (!isOfType(value, 'world') || !isRecord(value.bundle)) return false
  return hasTexts(value.bundle.world, 'id', 'workspaceId') && (value.projectBindings === undefined || Array.isArray(value.projectBindings))
}

export function isWorldAssetTrashSnapshot(value: unknown): value is WorldAssetTrashSnapshot {
  if (!isOfType(value, 'world-asset') || !hasTexts(value.deletion, 'worldId')) return false
  const hasAssets = isListOf(value.deletion.assets, (asset) => hasTexts(asset.selection, 'kind', 'entityId'))
  const isImage = (image: unknown) => image === undefined || hasTexts(image, 'entityId', 'blobHash')
  return hasAssets && isImage(value.index) && isImage(value.missingImage)
}

export function isWorldDraftTrashSnapshot(value: unknown): value is WorldDraftTrashSnapshot {
  if (!isOfType(value, 'world-draft')) return false
  const { draft, index } = value
  if (!hasTexts(draft, 'id', 'worldId', 'blobHash') || draft.status !== 'draft' || !isRecord(index)) return false
  return index.kind === 'draft' && index.entityId === draft.id && index.blobHash === draft.blobHash
}

export function isWorldStyleTrashSnapshot(value: unknown): value is WorldStyleTrashSnapshot {
  return isOfType(value, 'world-style') && hasTexts(value.style, 'id', 'name')
}

export function isCanvasNodeTrashSnapshot(value: unknown): value is CanvasNodeTrashSnapshot {
  if (!isOfType(value, 'canvas-node') || typeof value.projectId !== 'string' || !isRecord(value.window)) return false
  const isFile = (file: JsonRecord) =>
    hasTexts(file, 'originalRelativePath', 'blobHash') && isPlainName(file.payloadName) && isManifestRelativePath(file.originalRelativePath)
  const { connections, groups, files, missingFiles = [], replaced } = value
  if (replaced !== undefined && !hasTexts(replaced, 'windowId')) return false
  return isListOf(connections) && isListOf(groups) && isListOf(files, isFile) && isListOf(missingFiles, isFile)
}

function isOfType(value: unknown, type: string): value is JsonRecord {
  return isRecord(value) && value.type === type
}

function isListOf(value: unknown, passes: (record: JsonRecord) => boolean = () => true): boolean {
  return Array.isArray(value) && value.every((item) => isRecord(item) && passes(item))
}
