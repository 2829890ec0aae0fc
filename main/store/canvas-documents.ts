import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import { type CanvasSaveResult, hasCanvasProjectContentChanged, type VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { StoreCore } from './store-core'

/** The canvas document of each project. */
export class CanvasDocuments {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  getCanvasDocument(projectId: string): JsonRecord | null {
    return this.getCanvasDocumentSnapshot(projectId)?.document ?? null
  }

  /** Null for a project without a document. */
  getCanvasDocumentSnapshot(projectId: string): VersionedCanvasDocument | null {
    this.#core.requireProject(projectId)
    return this.#core.repositories.canvasDocuments.getSnapshot(projectId)
  }

  saveCanvasDocument(projectId: string, document: JsonRecord, options?: CanvasSaveOptions): void {
    this.#core.write(() => {
      const stored = this.getCanvasDocumentSnapshot(projectId)
      this.#save(projectId, stored, document, stored?.revision ?? 0, options)
    })
  }

  /** Saves over the revision that the writer has seen, 0 for none. When another save came first, that one stays and is returned. */
  saveCanvasDocumentIfRevision(
    projectId: string,
    document: JsonRecord,
    expectedRevision: number,
    options?: CanvasSaveOptions,
  ): CanvasSaveResult {
    return this.#core.write(() => this.#save(projectId, this.getCanvasDocumentSnapshot(projectId), document, expectedRevision, options))
  }

  /** Unites the document with what others have stored since `base`, the version that its writer started from; null for none. */
  mergeCanvasDocument(
    projectId: string,
    document: CanvasDocument,
    base: CanvasDocument | null,
    options?: CanvasSaveOptions,
  ): VersionedCanvasDocument {
    return this.#core.write(() => {
      const stored = this.getCanvasDocumentSnapshot(projectId)
      const remote = stored && readCanvasDocument(stored.document, document.mode)
      if (stored && !remote) throw new Error(`[CANVAS_DOCUMENT_UNREADABLE] What is stored for project ${projectId} is no canvas.`)
      const { snapshot } = this.#save(projectId, stored, mergeCanvasDocuments(base, document, remote), stored?.revision ?? 0, options)
      return snapshot!
    })
  }

  #save(
    projectId: string,
    stored: VersionedCanvasDocument | null,
    document: JsonRecord,
    expectedRevision: number,
    { updateProjectModifiedAt = true }: CanvasSaveOptions = {},
  ): CanvasSaveResult {
    const result = this.#core.repositories.canvasDocuments.saveIfRevision(projectId, document, expectedRevision)
    if (!result.saved) return result
    this.#core.enqueueProjectSync(projectId)
    this.#core.emitChange('canvas', { projectId })
    if (updateProjectModifiedAt && hasCanvasProjectContentChanged(stored?.document ?? null, document)) {
      this.#core.repositories.projects.touch(projectId)
      this.#core.emitChange('projects', { projectId })
    }
    return result
  }
}
