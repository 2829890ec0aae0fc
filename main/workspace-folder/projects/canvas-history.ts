import type { JsonRecord } from '#schema/record-reading'
import type { ProjectManifest } from '../formats'
import type { FolderContext } from '../service/folder-context'

const DIGITS = 16
const MOST_CANVASES = 200
/** Enough for what is written until another computer's canvas arrives. */
const MOST_DOCUMENTS = 6

const toShort = (hash: string) => hash.slice(0, DIGITS)

/**
 * What the canvas that a manifest names is to this computer: its own last one or an earlier one, one that goes on from there, or one that
 * was made without knowing that. Undefined when nobody can tell, as with a manifest of an earlier version.
 */
export function compareCanvases(
  { store }: FolderContext,
  { projectId, canvasHash, canvasHistory = [] }: ProjectManifest,
): 'same' | 'earlier' | 'continued' | 'apart' | undefined {
  const { canvases } = store.workspaces.getCanvasHistory(projectId)
  const [last] = canvases
  if (!canvasHash || !last) return undefined
  if (toShort(canvasHash) === last) return 'same'
  if (canvasHistory.includes(last)) return 'continued'
  if (canvases.includes(toShort(canvasHash))) return 'earlier'
  return canvasHistory.some((hash) => canvases.includes(hash)) ? 'apart' : undefined
}

export function isSharedProject({ store }: FolderContext, projectId: string): boolean {
  return store.workspaces.getCanvasHistory(projectId).shared !== ''
}

/** Whether another computer may not know yet what this one has written last. */
export function isAheadOfOthers({ store }: FolderContext, projectId: string): boolean {
  const { canvases, shared } = store.workspaces.getCanvasHistory(projectId)
  return shared !== '' && canvases[0] !== shared
}

/** Each studio enters itself once. */
export function noteComputers({ store }: FolderContext, { projectId, canvasHash, computers = [] }: ProjectManifest): void {
  const history = store.workspaces.getCanvasHistory(projectId)
  const others = computers.filter((id) => id !== store.workspaces.getComputerId())
  if (canvasHash && others.some((id) => !history.computers.includes(id)))
    store.workspaces.setCanvasHistory(projectId, { ...history, shared: toShort(canvasHash), computers: others })
}

/** For a manifest that names a new canvas, or the first one that this computer has seen. */
export function tellHistory({ store }: FolderContext, { projectId, computers = [] }: ProjectManifest) {
  const canvasHistory = store.workspaces.getCanvasHistory(projectId).canvases.slice(1)
  return { canvasHistory, computers: [...new Set([...computers, store.workspaces.getComputerId()])] }
}

/** To be told of each canvas that the folder and the store have in common, and whether another computer has made it. */
export function rememberCanvas(
  { store, knownCanvases }: FolderContext,
  projectId: string,
  canvas: { hash: string; document: JsonRecord },
  theirs?: Pick<ProjectManifest, 'canvasHistory'>,
): void {
  const hash = toShort(canvas.hash)
  const { canvases, shared, computers } = store.workspaces.getCanvasHistory(projectId)
  const history = [...new Set([hash, ...canvases, ...(theirs?.canvasHistory ?? [])])].slice(0, MOST_CANVASES)
  if (canvases[0] !== hash || theirs)
    store.workspaces.setCanvasHistory(projectId, { canvases: history, shared: theirs ? hash : shared, computers })
  const others = (knownCanvases.get(projectId) ?? []).filter((known) => known.hash !== hash)
  knownCanvases.set(projectId, [{ hash, document: canvas.document }, ...others].slice(0, MOST_DOCUMENTS))
}

/** The last canvas that both this computer and the writer of the manifest have had. */
export function findCommonCanvas(
  { knownCanvases }: FolderContext,
  { projectId, canvasHash, canvasHistory = [] }: ProjectManifest,
): JsonRecord | undefined {
  const theirs = new Set([toShort(canvasHash ?? ''), ...canvasHistory])
  return knownCanvases.get(projectId)?.find(({ hash }) => theirs.has(hash))?.document
}

export function isKnownCanvas({ store }: FolderContext, projectId: string, hash: string): boolean {
  return store.workspaces.getCanvasHistory(projectId).canvases.includes(toShort(hash))
}

export function isQuiet({ quietUntil }: FolderContext, projectId: string): boolean {
  return Date.now() < (quietUntil.get(projectId) ?? 0)
}
