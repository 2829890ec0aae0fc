import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { applyCanvasChanges, type CanvasChanges, type CanvasNews } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'
import { getProjectPreviewImages } from '#schema/canvas/project-cover'
import { unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { readLatestFormat } from '#schema/canvas/script-videos/storyboard-format'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import { isEqual } from '#schema/is-equal'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { hasLastingChange } from '#schema/canvas/transient-fields'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import {
  canvasProjectContent,
  type CanvasSaveResult,
  hasCanvasProjectContentChanged,
  type VersionedCanvasDocument,
} from '#schema/records/canvas-document'
import type { DocumentContent } from '../../db'
import { runInSteps } from '../../platform/run-in-steps'
import { noteReplacedFilms } from '../blobs/replaced-films'
import { isStarterProjectDocument } from '../packages/starter-project'
import type { StoreCore } from '../store-core'
import { noteDeletedParts } from '../synced/deleted-parts'
import { StoryboardCopies } from './storyboard-copies'

type SaveIfRevision = CanvasDocuments['saveCanvasDocumentIfRevision']

interface KnownDocument {
  projectId: string
  version: { revision: number; updatedAt: string } | null
  document: JsonRecord | null
}

/** What other screens and projects take from a canvas. */
interface Glance {
  version: KnownDocument['version']
  cover: CollectionCoverMedia[]
  format: VideoAspectRatioId | undefined
}

/** The canvas document of each project. */
export class CanvasDocuments {
  readonly #core: StoreCore
  /** For whoever reads a project's episodes. */
  readonly copies: StoryboardCopies
  /** What is stored of the canvas that was asked for last: reading a large one takes longer than saving it. */
  #known: KnownDocument | undefined
  /** The same of the one that was edited last. A look at another project, such as one that arrives from another device, leaves it known. */
  #edited: KnownDocument | undefined
  #reading: { projectId: string; isRead: Promise<void> } | undefined
  readonly #glances = new Map<string, Glance>()

  constructor(core: StoreCore) {
    this.#core = core
    this.copies = new StoryboardCopies(core, this)
  }

  getCanvasDocument(projectId: string): JsonRecord | null {
    return this.getCanvasDocumentSnapshot(projectId)?.document ?? null
  }

  /** Null for a project without a document. */
  getCanvasDocumentSnapshot(projectId: string): VersionedCanvasDocument | null {
    this.#core.requireProject(projectId)
    return this.#core.repositories.canvasDocuments.getSnapshot(projectId)
  }

  getProjectCover(projectId: string): CollectionCoverMedia[] {
    return this.#glanceAt(projectId).cover
  }

  /**
   * What a project's first storyboard begins with: the format of the latest one in the project that was changed last, of those in its world, or
   * else of all. What is made in newer projects leaves a storyboard as it is. Null where nobody has filmed before.
   */
  getFormerFormat(projectId: string): VideoAspectRatioId | null {
    const { createdAt, activeWorldId } = this.#core.requireProject(projectId)
    const former = this.#core.repositories.projects.list().filter((project) => project.createdAt < createdAt)
    const ofWorld = former.filter((project) => activeWorldId && project.activeWorldId === activeWorldId)
    for (const { id } of [...ofWorld, ...former]) {
      const format = this.#readFormat(id)
      if (format) return format
    }
    return null
  }

  /** A damaged canvas keeps no other from being filmed. */
  #readFormat(projectId: string): VideoAspectRatioId | undefined {
    try {
      return this.#glanceAt(projectId).format
    } catch {
      return undefined
    }
  }

  /** Read once for each version of the canvas. The one that is being edited stays known. */
  #glanceAt(projectId: string): Glance {
    this.#core.requireProject(projectId)
    const version = this.#core.repositories.canvasDocuments.getVersion(projectId)
    const known = this.#glances.get(projectId)
    if (known && isEqual(known.version, version)) return known
    const isAtHand = [this.#known, this.#edited].some((known) => known?.projectId === projectId)
    const document = isAtHand ? this.#readKnown(projectId) : this.getCanvasDocument(projectId)
    // Nobody has chosen the format of the sample.
    const windows = isStarterProjectDocument(document) ? [] : (readCanvasDocument(document, 'solo')?.windows ?? [])
    const format = unlessScriptIsDamaged(undefined, () => readLatestFormat(windows))
    const glance = { version, cover: getProjectPreviewImages(document), format }
    this.#glances.set(projectId, glance)
    return glance
  }

  /** 0 for a project without a document. */
  getCanvasDocumentRevision(projectId: string): number {
    this.#core.requireProject(projectId)
    return this.#core.repositories.canvasDocuments.getVersion(projectId)?.revision ?? 0
  }

  /** What was stored since that revision. Null when the whole document is to be read. */
  getCanvasNews(projectId: string, revision: number): CanvasNews | null {
    this.#core.requireProject(projectId)
    return this.#core.repositories.canvasDocuments.getNews(projectId, revision)
  }

  saveCanvasDocument(projectId: string, document: JsonRecord, options?: CanvasSaveOptions): void {
    this.#core.write(() => {
      this.#save(projectId, this.#readKnown(projectId), document, this.getCanvasDocumentRevision(projectId), options)
    })
  }

  /** Saves over the revision that the writer has seen, 0 for none. When another save came first, that one stays and is returned. */
  saveCanvasDocumentIfRevision(
    projectId: string,
    document: JsonRecord,
    expectedRevision: number,
    options?: CanvasSaveOptions,
  ): CanvasSaveResult {
    return this.#core.write(() => this.#save(projectId, this.#readKnown(projectId), document, expectedRevision, options))
  }

  /** As the save of a whole document, which `save` does. It answers no document when this one is stored: its writer has it. */
  async saveCanvasChanges(
    projectId: string,
    changes: CanvasChanges,
    expectedRevision: number,
    options: CanvasSaveOptions | undefined,
    save: (...args: Parameters<SaveIfRevision>) => CanvasSaveResult | Promise<CanvasSaveResult>,
  ): Promise<CanvasSaveResult> {
    const isSeen = this.getCanvasDocumentRevision(projectId) === expectedRevision
    const stored = isSeen ? readCanvasDocument(this.#readKnown(projectId), changes.document.mode) : undefined
    const document = stored && applyCanvasChanges(stored, changes)
    if (!document) return { saved: false, snapshot: this.peekCanvasDocumentSnapshot(projectId) }
    const result = await save(projectId, document, expectedRevision, options)
    return result.saved && result.snapshot?.document === document ? { saved: true, snapshot: null } : result
  }

  /** Unites the document with what others have stored since `base`, the version that its writer started from; null for none. */
  mergeCanvasDocument(
    projectId: string,
    document: CanvasDocument,
    base: CanvasDocument | null,
    options?: CanvasSaveOptions,
  ): VersionedCanvasDocument {
    return this.#core.write(() => {
      const merged = this.uniteWithStored(projectId, document, base)
      return this.#save(projectId, this.#readKnown(projectId), merged, this.getCanvasDocumentRevision(projectId), options).snapshot!
    })
  }

  /** What `mergeCanvasDocument` would store. */
  uniteWithStored(projectId: string, document: CanvasDocument, base: CanvasDocument | null): CanvasDocument {
    const stored = this.#readKnown(projectId)
    const remote = stored && readCanvasDocument(stored, document.mode)
    if (stored && !remote) throw new Error(`[CANVAS_DOCUMENT_UNREADABLE] What is stored for project ${projectId} is no canvas.`)
    return mergeCanvasDocuments(base, document, remote)
  }

  /** Reads it in steps, so that a look at a large canvas keeps nobody waiting afterwards, unless somebody has just changed it. */
  async readAhead(projectId: string): Promise<void> {
    const { canvasDocuments } = this.#core.repositories
    while (this.#reading) {
      if (this.#reading.projectId === projectId) return this.#reading.isRead
      await this.#reading.isRead.catch(() => {})
    }
    const read = async () => {
      this.#core.requireProject(projectId)
      // The version that is read: by the time that the answer arrives, somebody may have saved the next one.
      const version = canvasDocuments.getVersion(projectId)
      if (this.#isKnown(projectId, version)) return
      const document = await runInSteps(canvasDocuments.getInSteps(projectId))
      if (document !== undefined) this.#know({ projectId, version, document })
    }
    const isRead = read().finally(() => (this.#reading = undefined))
    this.#reading = { projectId, isRead }
    return isRead
  }

  /** As `getCanvasDocument`, and at no cost for the canvas that is being edited. Nothing in the answer may be changed. */
  peekCanvasDocument(projectId: string): JsonRecord | null {
    return this.#readKnown(projectId)
  }

  /** In place of the stored canvas, for what another device has made of it: that is no edit, and nothing here follows from it. */
  storeArriving(projectId: string, stored: JsonRecord | null, document: JsonRecord, content?: DocumentContent): void {
    const { canvasDocuments } = this.#core.repositories
    const revision = canvasDocuments.getVersion(projectId)?.revision ?? 0
    const changed = stored && canvasDocuments.saveChanges(projectId, stored, document, revision)
    if (!changed && !canvasDocuments.saveIfRevision(projectId, document, revision, content).saved)
      throw new Error(`[CANVAS_DOCUMENT_UNREADABLE] The stored canvas document of project ${projectId} can't be replaced.`)
    this.#know({ projectId, version: canvasDocuments.getVersion(projectId), document: changed ?? document })
    this.copies.forget(projectId)
  }

  /** Certain for the canvas that is being edited. Another one is only searched for the id, which something else there may name, too. */
  mayHaveNode(projectId: string, nodeId: string): boolean {
    const { canvasDocuments } = this.#core.repositories
    if (!this.#isKnown(projectId, canvasDocuments.getVersion(projectId))) return canvasDocuments.holdsText(projectId, nodeId)
    return toList(this.#known?.document?.windows).some((node) => toRecord(node).id === nodeId)
  }

  /** The same with its revision. */
  peekCanvasDocumentSnapshot(projectId: string): VersionedCanvasDocument | null {
    const document = this.#readKnown(projectId)
    return document && { document, revision: this.#known?.version?.revision ?? 0 }
  }

  /** For whoever opens a canvas. */
  async openCanvas(projectId: string): Promise<VersionedCanvasDocument | null> {
    await this.readAhead(projectId)
    this.copies.carryUntold(projectId)
    return this.peekCanvasDocumentSnapshot(projectId)
  }

  #readKnown(projectId: string): JsonRecord | null {
    this.#core.requireProject(projectId)
    const { canvasDocuments } = this.#core.repositories
    const version = canvasDocuments.getVersion(projectId)
    if (!this.#isKnown(projectId, version)) this.#know({ projectId, version, document: canvasDocuments.get(projectId) })
    return this.#known?.document ?? null
  }

  #know(known: KnownDocument): void {
    this.#known = known
    if (this.#edited?.projectId === known.projectId) this.#edited = known
  }

  #isKnown(projectId: string, version: KnownDocument['version']): boolean {
    if (this.#edited?.projectId === projectId) this.#known = this.#edited
    return this.#known?.projectId === projectId && isEqual(this.#known.version, version)
  }

  #save(
    projectId: string,
    stored: JsonRecord | null,
    document: JsonRecord,
    expectedRevision: number,
    { updateProjectModifiedAt = true, inBackground = false }: CanvasSaveOptions = {},
  ): CanvasSaveResult {
    const { canvasDocuments } = this.#core.repositories
    const changed = stored && canvasDocuments.saveChanges(projectId, stored, document, expectedRevision)
    const result = changed
      ? { saved: true, snapshot: { document, revision: expectedRevision + 1 } }
      : canvasDocuments.saveIfRevision(projectId, document, expectedRevision)
    if (!result.saved) return result
    this.copies.noteSave(projectId)
    this.#edited = this.#known = { projectId, version: canvasDocuments.getVersion(projectId), document: changed ?? document }
    for (const { worldId, entityId } of listLeftPictures(stored, changed ?? document))
      this.#core.emitChange('picture_runs', { worldId, entityId })
    noteReplacedFilms(this.#core, stored, document)
    // Local content wins a conflict, so merely panning an outdated canvas, a run's progress, or what the studio itself brings up to
    // date when the canvas is opened, would overwrite another device's work. It goes along with the next edit.
    const isEdited = hasLastingChange(stored && canvasProjectContent(stored), canvasProjectContent(changed ?? document))
    if (isEdited && stored) noteDeletedParts(this.#core, 'project', projectId, { canvas: stored }, { canvas: changed ?? document })
    if (isEdited && updateProjectModifiedAt) this.#core.enqueueProjectSync(projectId)
    this.#core.emitChange('canvas', { projectId })
    if (updateProjectModifiedAt && !inBackground && (isEdited || hasCanvasProjectContentChanged(stored, changed ?? document))) {
      this.#core.repositories.projects.touch(projectId)
      this.#core.emitChange('projects', { projectId })
    }
    return result
  }
}

/** The world's assets whose pictures were being made for nodes that are gone. */
function listLeftPictures(before: JsonRecord | null, after: JsonRecord): { worldId: string; entityId: string }[] {
  const running = toList(before?.windows)
    .map(toRecord)
    .filter(({ type, data }) => type === 'world-asset' && isGenerationRunning(toRecord(toRecord(data).imageGeneration)))
  if (running.length === 0) return []
  const ids = new Set(toList(after.windows).map((node) => toRecord(node).id))
  return running
    .filter(({ id }) => !ids.has(id))
    .map(({ data }) => ({ worldId: toText(toRecord(data).worldId), entityId: toText(toRecord(data).entityId) }))
}
