import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import type { ImportedCanvasMedia } from '../../store/blobs/asset-intake'
import {
  cleanProjectFileTitle,
  isNamedAsCopy,
  mappedTitleIsUnchanged,
  type ProjectAsset,
  type ProjectFileKind,
  scriptFileExtension,
  sha256Hex,
} from '../formats'
import type { ListedFile } from '../mirror/indexed-files'
import { safeSegment } from '../paths'
import { createFileNode, type NodeFile, withFileContent, withStoryboard } from './file-nodes'
import type { ImportedProjectFile } from './import-file'
import { contentHashOf, fileTitleOf, listFileKinds, listNodes, type StoredNode } from './node-content'

export interface ChangedFile extends ListedFile {
  kind: ProjectFileKind
  blobHash: string
  /** Left out for a file that still is what its entry says, and has only got another time, and for one that the studio wrote for a node. */
  content?: ImportedProjectFile
}

const FILE_NODE_PREFIX = 'window_workspace_'
/** From the making of its last node until a canvas is finished. */
const MERGE_MS = 1000

/** For an unknown file. Each computer that shares the folder makes the same node for it, and another one when the file comes again. */
function createFileNodeId(projectId: string, { relativePath, blobHash }: ChangedFile, isTaken: (id: string) => boolean): string {
  for (let number = 0; ; number++) {
    const digits = sha256Hex([projectId, relativePath, blobHash, ...(number > 0 ? [number] : [])].join('\n'))
    const id = FILE_NODE_PREFIX + digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')
    if (!isTaken(id)) return id
  }
}

/** Whether the node was made for a file that lay in the project's folder. */
export function isFileNodeId(id: string): boolean {
  return id.startsWith(FILE_NODE_PREFIX)
}

/** Whether the canvas was made for the files in its folder, and nobody has worked on it since. */
export function holdsOnlyFiles(document: JsonRecord | null): boolean {
  const nodes = listNodes(document)
  const arrivals = nodes.map(({ data }) => {
    const { generationSource, sourceDocument, generatedAt } = toRecord(data)
    return Date.parse(String(toRecord(generationSource ?? sourceDocument).importedAt ?? generatedAt))
  })
  const isUntouched = () => Date.parse(String(document?.updatedAt)) - Math.max(...arrivals) < MERGE_MS
  return nodes.length === 0 || (nodes.every(({ id }) => isFileNodeId(id)) && isUntouched())
}

/** A canvas without the nodes that were made for files before it was known whose those are, and on which nobody has worked. */
export function withoutStandIns(document: JsonRecord, entries: readonly ProjectAsset[]): JsonRecord {
  const nodes = new Map(listNodes(document).map((node) => [node.id, node]))
  const owners = new Map(entries.map((entry) => [entry.relativePath, entry]))
  const connected = new Set(toList(document.connections).flatMap((line) => Object.values(toRecord(line))))
  const isStandIn = (node: StoredNode) => {
    const { sourceDocument, generationSource } = toRecord(node.data)
    const entry = owners.get(toText(toRecord(sourceDocument).fileName) || toText(toRecord(generationSource).relativePath))
    if (!entry || !isFileNodeId(node.id) || entry.windowId === node.id || !nodes.has(entry.windowId) || connected.has(node.id)) return false
    const content = contentHashOf(node, entry.kind)
    return content === entry.blobHash || content === contentHashOf(nodes.get(entry.windowId), entry.kind)
  }
  const windows = [...nodes.values()].filter((node) => !isStandIn(node))
  return windows.length === nodes.size ? document : { ...document, windows }
}

/** Works what happened to a project's files into its canvas. Where a file and its node have both changed, both are kept. */
export class FileMerge {
  /** What other programs have made of the pictures and clips of nodes. */
  readonly editedMedia: { windowId: string; mediaKind: 'image' | 'video'; media: ImportedCanvasMedia }[] = []
  /** What is left of nodes' files, or was made twice, when two computers have written them at the same time. */
  readonly spareCopies: (ChangedFile & { windowId: string })[] = []
  readonly #document: JsonRecord
  readonly #before: ReadonlyMap<string, StoredNode>
  readonly #nodes: Map<string, StoredNode>
  readonly #entries: Map<string, ProjectAsset>
  readonly #missing: Set<ProjectAsset>

  readonly #written: Readonly<Record<string, string>>
  readonly #projectId: string
  readonly #recentCanvases: readonly JsonRecord[]
  readonly #former: ReadonlyMap<string, ProjectAsset>
  readonly #hasArrived: (entry: ProjectAsset) => boolean
  readonly #storedAs: (entry: ProjectAsset) => string | undefined
  readonly #changed: readonly ChangedFile[]
  readonly #formerNodeIds: ReadonlySet<string>
  readonly #readWorld: () => WorldBundle | null

  /**
   * `recentCanvases` are those of a folder that other computers share, and `former` the entries that this one has known there last, by their
   * paths. `missing` are those of the entries whose files aren't there. `written` names the nodes of texts that the studio has written itself and
   * perhaps not indexed any more, by their hashes. Another computer's manifest may list what never `hasArrived` here. A node that has taken
   * its file's content may say more than that, and is `storedAs` something else. Nodes that may come back keep the `formerNodeIds` for
   * themselves.
   */
  constructor(
    document: JsonRecord,
    entries: readonly ProjectAsset[],
    missing: readonly ProjectAsset[],
    written: Readonly<Record<string, string>>,
    {
      projectId,
      recentCanvases,
      former,
      hasArrived,
      storedAs,
      changed,
      formerNodeIds,
      readWorld,
    }: {
      projectId: string
      recentCanvases: readonly JsonRecord[]
      former: ReadonlyMap<string, ProjectAsset>
      hasArrived: (entry: ProjectAsset) => boolean
      storedAs: (entry: ProjectAsset) => string | undefined
      changed: readonly ChangedFile[]
      formerNodeIds: ReadonlySet<string>
      readWorld: () => WorldBundle | null
    },
  ) {
    this.#changed = changed
    this.#formerNodeIds = formerNodeIds
    this.#readWorld = readWorld
    this.#projectId = projectId
    this.#recentCanvases = recentCanvases
    this.#former = former
    this.#hasArrived = hasArrived
    this.#storedAs = storedAs
    this.#written = written
    this.#document = document
    this.#before = new Map(listNodes(document).map((node) => [node.id, node]))
    this.#nodes = new Map(this.#before)
    this.#entries = new Map(entries.map((entry) => [entry.relativePath, entry]))
    this.#missing = new Set(missing)
  }

  /** Scripts must come before their workbooks. As long as it `isAwaited` what another computer tells of the file, it makes no node. */
  take(file: ChangedFile, isAwaited = false): void {
    const { content, relativePath } = file
    const entry = this.#entries.get(relativePath)
    const node = entry && this.#nodes.get(entry.windowId)
    if (entry && (!content || (node && [entry.blobHash, contentHashOf(node, file.kind)].includes(file.blobHash)))) {
      return this.#index(file, entry.windowId, entry.sourceTitle)
    }
    const writer = this.#written[file.blobHash]
    if (writer && (entry ? entry.windowId === writer : !this.#hasFile(writer, file.kind)))
      return this.#index(file, writer, entry?.sourceTitle)
    if (!entry && (this.#takeRenamed(file) || this.#takeExported(file))) return
    if (!content) return
    const former = entry ? undefined : this.#former.get(relativePath)
    if (
      former?.blobHash === file.blobHash &&
      this.#listVersions().some((node) => node.id === former.windowId && this.#holds(node, file, content))
    )
      return this.#settleKnown(file, former.windowId)
    const isOnlyChange = entry && this.#isInLine(this.#before, entry) && !this.#isPutAside(entry)
    if (isAwaited && content.kind !== 'storyboard' && !(node && isOnlyChange)) return
    if (this.#recentCanvases.length > 0) {
      // Both computers have written the text, or this is what it said before, and the canvas has told already what became of it.
      const isKnown = (version: StoredNode) => version.id === node?.id && this.#holds(version, file, content)
      if (entry && node && (!isOnlyChange || !this.#hasArrived(entry)) && [node, ...this.#recentCanvases.flatMap(listNodes)].some(isKnown))
        return this.#index(file, node.id, entry.sourceTitle)
      const source = entry ? undefined : this.#findSource(file, content)
      if (source) return this.#settleKnown(file, source.id)
    }
    this.#entries.delete(relativePath)
    if (content.kind === 'storyboard') {
      const owner = entry ? node : this.#findScriptOf(relativePath)
      if (!owner) return
      // When the workbook can't be read, it stays a changed file of its node.
      if (entry) this.#entries.set(relativePath, entry)
      const { edited, isBehind } = withStoryboard(owner, content, this.#readWorld())
      this.#nodes.set(owner.id, edited)
      // When it says what the node says now, it is written anew only after the next change: the user may have it open.
      const blobHash = isBehind ? file.blobHash : (contentHashOf(edited, 'storyboard') ?? file.blobHash)
      this.#index({ ...file, blobHash }, owner.id, entry?.sourceTitle)
    } else if (node && isOnlyChange && content.kind === 'text' && content.text === '') {
      // As a cloud drive or a crash leaves it, before the text comes or instead of it. The node keeps its words until there are others.
      this.#index({ ...file, blobHash: entry.blobHash }, node.id, entry.sourceTitle)
    } else if (node && isOnlyChange) {
      this.#nodes.set(node.id, withFileContent(node, content, relativePath))
      if (content.kind === 'image' || content.kind === 'video')
        this.editedMedia.push({ windowId: node.id, mediaKind: content.kind, media: content.media })
      this.#index(file, node.id, entry.sourceTitle)
    } else this.#addNode(file, content)
  }

  /**
   * The document is the given one when nothing has changed in it. A file that could not be read may be a missing one of its kind, and the
   * `awaited` ones may come back.
   */
  finish(unreadKinds: ReadonlySet<ProjectFileKind>, awaited: ReadonlySet<string>): { document: JsonRecord; entries: ProjectAsset[] } {
    for (const entry of this.#missing) {
      const { relativePath, windowId, kind } = entry
      if (unreadKinds.has(kind) || awaited.has(relativePath)) continue
      // The entry goes to the recycle bin with its node, so that the file can bring that back.
      if (kind !== 'storyboard' && this.#isInLine(this.#nodes, entry)) this.#nodes.delete(windowId)
      else this.#entries.delete(relativePath)
    }
    const entries = [...this.#entries.values()]
    const isSame = this.#nodes.size === this.#before.size && [...this.#nodes].every(([id, node]) => this.#before.get(id) === node)
    if (isSame) return { document: this.#document, entries }
    const isGone = (id: unknown) => typeof id === 'string' && this.#before.has(id) && !this.#nodes.has(id)
    const connections = toList(this.#document.connections).filter(
      (line) => isRecord(line) && !isGone(line.fromWindowId) && !isGone(line.toWindowId),
    )
    return {
      document: { ...this.#document, windows: [...this.#nodes.values()], connections, updatedAt: new Date().toISOString() },
      entries,
    }
  }

  /** Whether the node says what it got from the file, or gave to it. */
  #isInLine(nodes: ReadonlyMap<string, StoredNode>, entry: ProjectAsset): boolean {
    const hash = contentHashOf(nodes.get(entry.windowId), entry.kind)
    return hash !== undefined && [entry.blobHash, this.#storedAs(entry)].includes(hash)
  }

  /** A file with the content of one that is gone is that file, and passes its new name on. */
  #takeRenamed(file: ChangedFile): boolean {
    const former = [...this.#missing].find(
      ({ kind, blobHash, windowId }) => kind === file.kind && blobHash === file.blobHash && this.#nodes.has(windowId),
    )
    const node = former && this.#nodes.get(former.windowId)
    if (!node) return false
    this.#missing.delete(former)
    this.#entries.delete(former.relativePath)
    const title = cleanProjectFileTitle(file.relativePath, file.kind)
    const keepsTitle = file.kind === 'storyboard' || mappedTitleIsUnchanged(undefined, title, fileTitleOf(node))
    if (!keepsTitle) this.#nodes.set(node.id, { ...node, title, updatedAt: new Date().toISOString() })
    this.#index(file, node.id, keepsTitle ? fileTitleOf(node) : safeSegment(title, 'Asset'))
    return true
  }

  /** What a node has said goes back to it, unless another computer has gone on with the node in a file of another name, or deleted it. */
  #settleKnown(file: ChangedFile, windowId: string): void {
    if (this.#nodes.has(windowId) && !this.#hasFile(windowId, file.kind)) this.#index(file, windowId, undefined)
    else this.spareCopies.push({ ...file, windowId })
  }

  /** A pass that was broken off leaves a node and its file without their entry. */
  #takeExported(file: ChangedFile): boolean {
    const node = [...this.#nodes.values()].find(
      (other) => contentHashOf(other, file.kind) === file.blobHash && !this.#hasFile(other.id, file.kind),
    )
    if (!node) return false
    for (const entry of this.#missing) {
      if (entry.windowId === node.id && entry.kind === file.kind && this.#missing.delete(entry)) this.#entries.delete(entry.relativePath)
    }
    this.#index(file, node.id, undefined)
    return true
  }

  /** Whether a cloud drive has given the text that was there a name of its own: then the present one was written without knowing it. */
  #isPutAside({ relativePath, kind, blobHash }: ProjectAsset): boolean {
    if (kind !== 'text' || this.#recentCanvases.length === 0) return false
    const name = cleanProjectFileTitle(relativePath, kind)
    return this.#changed.some(
      (file) =>
        file.relativePath !== relativePath &&
        file.blobHash === blobHash &&
        isNamedAsCopy(cleanProjectFileTitle(file.relativePath, kind), name),
    )
  }

  /** The node that has, or had lately, all that the file says, and gave it its name. */
  #findSource(file: ChangedFile, content: NonNullable<ChangedFile['content']>): StoredNode | undefined {
    const title = cleanProjectFileTitle(file.relativePath, file.kind)
    const versions = this.#listVersions()
    const named = new Set(versions.flatMap((node) => (isNamedAsCopy(title, fileTitleOf(node)) ? node.id : [])))
    return versions.find((node) => named.has(node.id) && listFileKinds(node).includes(file.kind) && this.#holds(node, file, content))
  }

  /** Of all nodes, as they are and as they were lately. */
  #listVersions(): StoredNode[] {
    return [...this.#nodes.values(), ...this.#recentCanvases.flatMap(listNodes)]
  }

  #holds(node: StoredNode, { kind, blobHash }: ChangedFile, content: NonNullable<ChangedFile['content']>): boolean {
    const lines = content.kind === 'text' ? content.text.split('\n').filter((line) => line.trim()) : []
    const text = toText(toRecord(node.data).text)
    return contentHashOf(node, kind) === blobHash || (lines.length > 0 && lines.every((line) => text.includes(line)))
  }

  #addNode(file: ChangedFile, content: NodeFile): void {
    const title = cleanProjectFileTitle(file.relativePath, file.kind)
    const isTaken = (id: string) => [this.#before, this.#nodes, this.#formerNodeIds].some((ids) => ids.has(id))
    const id = createFileNodeId(this.#projectId, file, isTaken)
    const node = createFileNode(content, file.relativePath, { id, title, others: [...this.#nodes.values()] })
    this.#nodes.set(node.id, node)
    this.#index(file, node.id, fileTitleOf(node))
  }

  /** The node of the script of the same name, unless that has a workbook. */
  #findScriptOf(workbookPath: string): StoredNode | undefined {
    const script = this.#entries.get(cleanProjectFileTitle(workbookPath, 'storyboard') + scriptFileExtension)
    return script && !this.#hasFile(script.windowId, 'storyboard') ? this.#nodes.get(script.windowId) : undefined
  }

  #hasFile(windowId: string, kind: ProjectFileKind): boolean {
    return [...this.#entries.values()].some((entry) => entry.windowId === windowId && entry.kind === kind && !this.#missing.has(entry))
  }

  #index({ relativePath, kind, blobHash, sizeBytes, modifiedAtMs }: ChangedFile, windowId: string, sourceTitle: string | undefined): void {
    this.#entries.set(relativePath, { relativePath, windowId, sourceTitle, kind, blobHash, sizeBytes, modifiedAtMs })
  }
}
