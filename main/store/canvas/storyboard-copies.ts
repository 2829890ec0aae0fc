import Database from 'better-sqlite3'
import { episodeIds } from '#schema/canvas/episode-ids'
import { readShownWords } from '#schema/canvas/production-shots'
import { readOwnPrompt } from '#schema/canvas/script-linked-prompt'
import { findScriptShot, mapGeneratedScripts, unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { indexExistingScriptVideoWindows } from '#schema/canvas/script-video-lookups'
import { tellEpisodeShots } from '#schema/canvas/script-videos/episode-shots'
import { isEqual } from '#schema/is-equal'
import type { GeneratedScript } from '#schema/production/generated-script'
import { isPositive, type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import type { StoreCore } from '../store-core'
import type { CanvasDocuments } from './canvas-documents'
import { carryUntoldChanges, findChangedRows, listWindows } from './shown-words'

type Clips = ReturnType<typeof indexExistingScriptVideoWindows>

interface Storyboard {
  script: GeneratedScript
  clips: Clips
}

interface CopiedCanvas {
  /** Of all its script nodes, also those without a storyboard. */
  scriptIds: readonly string[]
  storyboards: ReadonlyMap<string, Storyboard>
}

/** Under its project: the version of the canvas from which its episodes were copied. Whatever undoes the copy undoes this with it. */
const keyOf = (projectId: string) => `copiedStoryboards:${projectId}`

/** The same with the titles that its storyboards had then, by their nodes: an agent may have given an episode another one since. */
const titlesKeyOf = (projectId: string) => `copiedTitles:${projectId}`

/** The canvas is still to be copied, and nobody else has written into its episodes. */
const NO_VERSION = {}

/**
 * A storyboard is an episode, and each of its clips a shot there: copies of what the canvas shows, for whoever has none open. They are made when
 * somebody reads them.
 */
export class StoryboardCopies {
  readonly #core: StoreCore
  readonly #canvas: CanvasDocuments
  /** What was copied last: of the same project, only what is different since then has to follow. */
  #last: { projectId: string; version: unknown; canvas: CopiedCanvas } | undefined
  /** Of each project those of which the interface has stored shots, and which no save has brought yet. */
  readonly #awaitedScriptIds = new Map<string, Set<string>>()
  readonly #savedProjectIds = new Set<string>()

  constructor(core: StoreCore, canvas: CanvasDocuments) {
    this.#core = core
    this.#canvas = canvas
  }

  /** Costs next to nothing while the canvas stays as it is. */
  bringUpToDate(projectId: string): void {
    const { canvasDocuments, settings } = this.#core.repositories
    if (this.#isCurrent(projectId) || !this.carryUntold(projectId)) return
    const copied = settings.getJson(keyOf(projectId))
    const document = this.#read(projectId)
    const version = canvasDocuments.getVersion(projectId)
    const former = this.#last?.projectId === projectId && isEqual(this.#last.version, copied) ? this.#last.canvas : undefined
    const canvas = this.#core.write(() => {
      settings.setJson(keyOf(projectId), version)
      return document ? this.#copy(projectId, document, former) : undefined
    }, 'none')
    if (canvas) this.#last = { projectId, version, canvas }
  }

  /** The same with time for other work while a large canvas is read. */
  async bringUpToDateInSteps(projectId: string): Promise<void> {
    if (this.#isCurrent(projectId)) return
    await this.#canvas.readAhead(projectId).catch(() => {})
    this.bringUpToDate(projectId)
  }

  #isCurrent(projectId: string): boolean {
    const { canvasDocuments, settings } = this.#core.repositories
    return isEqual(settings.getJson(keyOf(projectId)), canvasDocuments.getVersion(projectId))
  }

  /**
   * Into the canvas, what agents of earlier versions have changed in the shots alone, here or on another device. False for as long as the canvas
   * can't be written.
   */
  carryUntold(projectId: string): boolean {
    const { settings, shots } = this.#core.repositories
    if (settings.getJson(keyOf(projectId)) !== null) return true
    const document = this.#read(projectId)
    try {
      this.#core.writeTogether(() => {
        const carried = document && carryUntoldChanges(shots, projectId, document)
        if (carried) this.#canvas.saveCanvasDocument(projectId, carried, { updateProjectModifiedAt: false })
        settings.setJson(keyOf(projectId), NO_VERSION)
      })
      return true
    } catch (error) {
      console.warn('[TovanStudio][canvas] earlier changes not carried', error)
      return false
    }
  }

  /** For episodes that another device has written. */
  forget(projectId: string): void {
    for (const key of [keyOf(projectId), titlesKeyOf(projectId)]) this.#core.repositories.settings.delete(key)
  }

  /** For shots that the interface has stored of a storyboard: they don't say what its clips do. */
  renew(projectId: string, scriptId: string): void {
    this.#core.repositories.settings.setJson(keyOf(projectId), NO_VERSION)
    this.#awaitedScriptIds.set(projectId, new Set([...(this.#awaitedScriptIds.get(projectId) ?? []), scriptId]))
  }

  /** A storyboard that the saved canvas lacks is gone. */
  noteSave(projectId: string): void {
    this.#awaitedScriptIds.delete(projectId)
    this.#savedProjectIds.add(projectId)
  }

  /** Before the program ends: an earlier version that goes on with the same data takes the copies as they are. */
  finish(): void {
    const { projects } = this.#core.repositories
    // One that was deleted since has none.
    for (const projectId of [...this.#savedProjectIds].filter((id) => projects.get(id))) {
      try {
        this.bringUpToDate(projectId)
      } catch (error) {
        console.warn('[TovanStudio][canvas] episodes not copied', error)
      }
    }
    this.#savedProjectIds.clear()
  }

  /** What a damaged canvas shows, nobody knows: the copies stay. */
  #read(projectId: string): JsonRecord | null {
    try {
      return this.#canvas.peekCanvasDocument(projectId)
    } catch (error) {
      if (error instanceof Error && error.message.includes('CANVAS_DOCUMENT_UNREADABLE')) return null
      throw error
    }
  }

  #copy(projectId: string, document: JsonRecord, former: CopiedCanvas | undefined): CopiedCanvas {
    const { settings, shots } = this.#core.repositories
    const windows = listWindows(document)
    const formerTitles = toRecord(settings.getJson(titlesKeyOf(projectId)))
    const titles: JsonRecord = {}
    const scriptIds = toList(document.windows).flatMap((node) =>
      readString(node, 'type') === 'script' ? (readString(node, 'id') ?? []) : [],
    )
    for (const id of scriptIds) if (!former?.scriptIds.includes(id)) shots.restoreEpisodeOfScript(projectId, id)
    const isGone = (id: string) => !scriptIds.includes(id) && !this.#awaitedScriptIds.get(projectId)?.has(id)
    const knownIds = new Set([...shots.listSourceScriptIds(projectId), ...(former?.scriptIds ?? [])])
    for (const id of knownIds) if (isGone(id)) shots.archiveEpisodeOfScript(projectId, id)
    const storyboards = new Map<string, Storyboard>()
    for (const [id, script] of mapGeneratedScripts(windows)) {
      const clips = unlessScriptIsDamaged<Clips>(new Map(), () => indexExistingScriptVideoWindows(windows, id))
      storyboards.set(id, { script, clips })
      const before = former?.storyboards.get(id)
      const changedIds = before && findChangedRows(before.script, script)
      const onlyIds = changedIds && [...changedIds, ...findRetoldRows(before.clips, clips)]
      titles[id] = script.title
      const isRetitled = formerTitles[id] !== undefined && formerTitles[id] !== script.title
      if (isRetitled || onlyIds?.length !== 0) this.#copyStoryboard(projectId, id, { script, clips }, isRetitled, onlyIds)
    }
    if (!isEqual(titles, formerTitles)) settings.setJson(titlesKeyOf(projectId), titles)
    return { scriptIds, storyboards }
  }

  #copyStoryboard(
    projectId: string,
    scriptId: string,
    { script, clips }: Storyboard,
    isRetitled: boolean,
    onlyIds: readonly string[] | undefined,
  ): void {
    const { shots } = this.#core.repositories
    const { title } = script
    const known = shots.findEpisodeOfScript(projectId, scriptId)
    const isOfAgent = () => shots.listEpisodes({ projectId }).some(({ id }) => episodeIds(id).script === scriptId)
    if (!known && (script.shots.length === 0 || isOfAgent())) return
    try {
      // Agents take a first episode of number 0 for the way to number shots.
      const index = Math.max(1, shots.nextEpisodeIndex(projectId))
      const episode = known ?? shots.upsertEpisode({ projectId, sourceScriptWindowId: scriptId, title, index, status: 'draft' })
      // Until the storyboard gets another title, an agent may have given the episode one.
      if (isRetitled && episode.title !== title && episode.sourceScriptWindowId === scriptId) shots.updateEpisode(episode.id, { title })
      const stored = new Map(shots.listLinkedShots(episode.id, scriptId, onlyIds).map(({ rowId, shot }) => [rowId, shot]))
      // Of a damaged storyboard, what its clips and the other rows say is copied all the same.
      const listStored = () => [...stored].map(([sourceScriptShotId, shot]) => ({ ...shot, sourceScriptShotId }))
      const readable = unlessScriptIsDamaged(undefined, () => tellEpisodeShots(script, onlyIds)) ?? listStored()
      const told = readable.map((shot) => {
        const { sourceScriptShotId: rowId, prompt, dialogue = null, durationSeconds } = shot
        const before = stored.get(rowId)
        const row = findScriptShot(script, rowId, undefined)
        const words = row && readShownWords(row, clips.get(rowId), before ?? { prompt, dialogue })
        return { ...shot, ...words, durationSeconds: isPositive(durationSeconds) ? durationSeconds : before?.durationSeconds }
      })
      shots.copyShots({ episodeId: episode.id, sourceScriptWindowId: scriptId, shots: told }, onlyIds)
    } catch (error) {
      // The others are copied also beside a damaged storyboard.
      if (isFailedWrite(error)) throw error
    }
  }
}

/** The rows whose clips have another prompt of their own than before. */
function findRetoldRows(before: Clips, after: Clips): string[] {
  if (before === after) return []
  const tell = (clips: Clips, rowId: string) => readOwnPrompt(clips.get(rowId)?.data ?? {})
  return [...new Set([...before.keys(), ...after.keys()])].filter((rowId) => tell(before, rowId) !== tell(after, rowId))
}

/** As of a full disk. What breaks a rule of the tables is the storyboard's. */
const isFailedWrite = (error: unknown) => error instanceof Database.SqliteError && !error.code.startsWith('SQLITE_CONSTRAINT')
