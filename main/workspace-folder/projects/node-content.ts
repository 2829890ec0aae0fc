import { type GeneratedScript, isGeneratedScript } from '#schema/production/generated-script'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { isMediaKind, type ProjectFileKind, serializeJson, sha256Hex } from '../formats'
import { safeSegment } from '../paths'
import { createWorkspaceStoryboardXlsx } from './storyboard-workbook'

/** A node of a stored document, of which nothing is known for sure but its id. */
export type StoredNode = JsonRecord & { id: string }

export const NODE_TYPES = {
  image: 'image-generation',
  video: 'video-generation',
  audio: 'audio',
  text: 'text-editor',
  script: 'script',
} as const
const MOST_REMEMBERED_WORKBOOKS = 512

/** A node's data is never changed in place, and an edit keeps that of all other nodes. */
const hashesByData = new WeakMap<JsonRecord, string>()
const workbookHashesByScript = new Map<string, string>()

export function listNodes(document: JsonRecord | null): StoredNode[] {
  return toList(document?.windows).filter((node): node is StoredNode => isRecord(node) && typeof node.id === 'string')
}

/** Of the files that mirror the node, once it has content. */
export function listFileKinds({ type }: StoredNode): ProjectFileKind[] {
  if (type === 'script') return ['script', 'storyboard']
  return (['image', 'video', 'audio', 'text'] as const).filter((kind) => NODE_TYPES[kind] === type)
}

export function fileTitleOf({ title }: StoredNode): string {
  return safeSegment(typeof title === 'string' ? title : '', 'Asset')
}

export function hashContent(content: string | Uint8Array): string {
  return `sha256:${sha256Hex(content)}`
}

/** The hash that the node's file of this kind should have. Undefined when the node has no such content. */
export function contentHashOf(node: StoredNode | undefined, kind: ProjectFileKind): string | undefined {
  if (node?.type !== NODE_TYPES[kind === 'storyboard' ? 'script' : kind]) return undefined
  const data = toRecord(node.data)
  if (isMediaKind(kind)) {
    const blobHash = data[`${kind}BlobHash`]
    return typeof blobHash === 'string' ? blobHash : undefined
  }
  if (kind === 'storyboard') return workbookHashOf(node)
  if (!hashesByData.has(data) && (kind === 'text' ? typeof data.text === 'string' : scriptOf(node))) {
    hashesByData.set(data, hashContent(renderContent(node, kind)))
  }
  return hashesByData.get(data)
}

/** For a node that has such content. */
export function renderContent(node: StoredNode, kind: 'text' | 'script' | 'storyboard'): string | Uint8Array {
  const script = scriptOf(node)
  if (!script) return String(toRecord(node.data).text)
  return kind === 'storyboard' ? createWorkspaceStoryboardXlsx(script) : serializeJson(script)
}

export function scriptOf({ type, data }: StoredNode): GeneratedScript | undefined {
  const { script } = toRecord(data)
  return type === 'script' && isGeneratedScript(script) && script.shots.every(isRecord) ? script : undefined
}

function workbookHashOf(node: StoredNode): string | undefined {
  const scriptHash = contentHashOf(node, 'script')
  if (!scriptHash) return undefined
  if (workbookHashesByScript.size > MOST_REMEMBERED_WORKBOOKS) workbookHashesByScript.clear()
  const hash = workbookHashesByScript.get(scriptHash) ?? hashContent(renderContent(node, 'storyboard'))
  workbookHashesByScript.set(scriptHash, hash)
  return hash
}
