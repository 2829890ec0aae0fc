import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { createCanvasDocumentPersistScheduler } from './persist-scheduler'
import { isSaveRefused } from './save-refusal'

interface Deps {
  /** Stores the newest document. */
  save: (options: CanvasSaveOptions) => Promise<void>
  /** The same for a page that may be gone before the answer. Also beside a save that is under way. */
  saveLast: (options: CanvasSaveOptions) => Promise<void>
  /** Whether the workspace folder takes changes. */
  canWrite(): boolean
  onFailed(error: unknown): void
  /** The first save after failures. */
  onRecovered(): void
  /** No save goes on any more. */
  onIdle(): void
}

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 60_000

/** Sees to it that the edits of a canvas reach the store: one save at a time, and again after a failure. */
export class CanvasSaver {
  readonly #deps: Deps
  readonly #scheduler = createCanvasDocumentPersistScheduler(() => this.#saveSoon())
  #hasUnsaved = false
  #isContentChanged = false
  /** The same of the edits that are being saved. */
  #isSavingContent = false
  #isDue = false
  #saving: Promise<void> | undefined
  #failures = 0
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(deps: Deps) {
    this.#deps = deps
  }

  get hasUnsavedEdits(): boolean {
    return this.#hasUnsaved || this.#saving !== undefined
  }

  /** Whether the last save has failed. */
  get isFailing(): boolean {
    return this.#failures > 0
  }

  /** To be told of every edit. One that changes the content moves the project to the top of the list. */
  schedule({ changesContent, canWait }: { changesContent: boolean; canWait?: boolean }): void {
    this.#hasUnsaved = true
    this.#isContentChanged ||= changesContent
    this.#scheduler.schedule({ canWait })
  }

  /** The workspace folder takes changes again. */
  resume(): void {
    if (this.#hasUnsaved) this.#scheduler.schedule()
  }

  /** Saves all edits now, and fails when one save does. */
  async flush(): Promise<void> {
    this.#scheduler.cancel()
    if (this.hasUnsavedEdits) await this.#save()
  }

  /** The page may be gone in a moment: all edits leave now, also those of a save under way, which the store could still refuse. */
  leave(): void {
    if (!this.hasUnsavedEdits || !this.#deps.canWrite()) return
    const { saveLast } = this.#deps
    const updateProjectModifiedAt = this.#isContentChanged || this.#isSavingContent
    const leaving = this.#saving ? saveLast({ updateProjectModifiedAt }) : this.#save(saveLast)
    leaving.catch(() => {})
  }

  #saveSoon(): void {
    // Without write access the edits wait for `resume`; a refused save would only bring up another notice.
    if (this.#hasUnsaved && this.#deps.canWrite()) this.#save().catch(() => {})
  }

  #save(save = this.#deps.save): Promise<void> {
    this.#isDue = true
    this.#saving ??= this.#saveWhatIsDue(save).finally(() => {
      this.#saving = undefined
      this.#deps.onIdle()
    })
    return this.#saving
  }

  async #saveWhatIsDue(save: Deps['save']): Promise<void> {
    while (this.#isDue && this.#hasUnsaved) {
      const updateProjectModifiedAt = this.#isContentChanged
      this.#isSavingContent = updateProjectModifiedAt
      this.#isDue = false
      this.#hasUnsaved = false
      this.#isContentChanged = false
      clearTimeout(this.#retry)
      try {
        await save({ updateProjectModifiedAt })
        if (this.#failures > 0) this.#deps.onRecovered()
        this.#failures = 0
      } catch (error) {
        this.#hasUnsaved = true
        this.#isContentChanged ||= updateProjectModifiedAt
        this.#planRetry(error)
        throw error
      }
    }
  }

  #planRetry(error: unknown): void {
    console.error('[TovanStudio][canvas-persistence] save failed', error)
    this.#deps.onFailed(error)
    const pause = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** this.#failures)
    this.#failures += 1
    if (!isSaveRefused(error)) this.#retry = setTimeout(() => this.#saveSoon(), pause)
  }
}
