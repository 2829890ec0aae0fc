/*
 * Gives an agent two tools over a composition node: one replaces the node's list of clips, the
 * other renders that list to an MP4. Both load the canvas, pass an existing node through
 * requireComposition, which refuses while an export runs, and let prepareComposition work out
 * data, render input and blocker. An export outlives the call that started it: filmExports holds
 * it so that later calls can find it, liveAgentWork marks it as alive, and recordExport writes its
 * start and end into the node. The fingerprint of the render input ties these together, since it
 * tells whether a stored film, a running export and the present timeline are the same cut.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { recordReplacedWork, withoutReplacedWork } from '#schema/canvas/replaced-work/index'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { type CompositionClip, isMainTrackClip, readCompositionClips } from '#schema/canvas/composition/composition-clip'
import {
  AGENT_EXPORT_PREFIX,
  type CompositionData,
  type CompositionExportRecord,
  isAgentExportId,
  readExportHistory,
  updateCompositionExportHistory,
} from '#schema/canvas/composition/composition-record'
import type { CompositionExportBlocker } from '#schema/canvas/composition/composition-export'
import { getConnectedVideoSources } from '#schema/canvas/composition/connected-videos'
import { COMPOSITION_EXPORT_PRESET_IDS, getCompositionExportPreset } from '#schema/canvas/composition/export-presets'
import { compactMainTrackClipsInSequence } from '#schema/canvas/composition/main-track'
import { prepareComposition } from '#schema/canvas/composition/prepare-composition'
import { findVideoSourceShot } from '#schema/canvas/generation-inputs/index'
import { mapGeneratedScripts } from '#schema/canvas/script-shots'
import { recoverInterruptedComposition } from '#schema/canvas/interrupted-composition'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { setFields } from '#schema/production/set-fields'
import { readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import { IMAGE_ASPECT_RATIO_IDS } from '#schema/generation/media-aspect-ratios'
import { failureMessage } from '#schema/generation/technical-message'
import { toList, toRecord, toText } from '#schema/record-reading'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import { settleAgentEdit } from '../canvas/episode-canvas'
import { newFilm } from '../canvas/episode-nodes'
import {
  findCanvas,
  findWindow,
  type LoadedCanvas,
  NODE_CHANGED,
  type NodeTarget,
  orderSurroundings,
  patchWindow,
  placeNewWindow,
  requireCanvas,
  saveCanvas,
  showsOlderClip,
  withWindow,
} from '../canvas/project-canvas'
import { listRowNumbers } from '../canvas/shot-rows'
import { expandHomePath } from '../../platform/app-life'
import { knowsFormerTakes, noteSeenNodes } from '../canvas/seen-nodes'
import { destinationPath, type ExportServices, prepareExport } from '../export-destination'
import { type FilmExport, filmExports } from '../film-exports'
import { readVideoFormat } from '../lookups'
import { replacedFields } from '../replaced-fields'
import { liveAgentWork } from '../generation/shown-run'
import { expectedRevision, id, waitSeconds } from '../input-fragments'
import { findWrittenFilm, isTaken } from '../taken-destination'
import { defineTool } from '../tool'
import { identifyCut, warnOfBrokenLines, warnOfFilm, warnOfLaterCut, warnOfLeftSounds, warnOfOtherFiles } from './film-warnings'
import { completeClip, timelineClip } from './given-clips'

/**
 * Bounds the list that update_composition accepts, and is checked again at export on the prepared
 * clips, because a stored timeline need not have come through that input. The export error spells
 * the number out, so change both together.
 */
export const MAX_CLIPS = 200

export const compositionTools = {
  update_composition: defineTool({
    description:
      "Create a composition node, or edit its timeline. clips is the whole list, in playing order. Of a clip that is there, its id and what changes are enough; one that you leave out stays out. A blocker says why the film can't be exported yet.",
    input: {
      projectId: id,
      windowId: id.optional().describe('Omit to create a node.'),
      expectedRevision,
      title: id.optional(),
      clips: z.array(timelineClip).max(MAX_CLIPS),
      aspectRatio: z.enum(IMAGE_ASPECT_RATIO_IDS).optional(),
      exportPresetId: z.enum(COMPOSITION_EXPORT_PRESET_IDS).optional(),
    },
    // Completing clips is asynchronous, so it works on a first read of the canvas. Everything that
    // is saved comes from a second read, made after that wait and checked against
    // expectedRevision. From there to saveCanvas nothing is awaited, so no other call in this
    // process can change the canvas in between.
    async run({ projectId, windowId, expectedRevision, title, clips: given, aspectRatio, exportPresetId }, services: ExportServices) {
      const { localStore: store } = services
      const { document: former } = requireCanvas(store, projectId)
      const before = { clips: readCompositionClips(findWindow(former, windowId)?.data.clips), document: former }
      const clips = await Promise.all(given.map((clip) => completeClip(services, clip, before)))
      const canvas = requireCanvas(store, projectId, expectedRevision, windowId)
      const { document } = canvas
      // An existing node may come back with its interrupted export already recovered, and saving
      // the edit below stores that too. A new node takes its format from the storyboard in the
      // document.
      const node = windowId
        ? requireComposition(canvas, windowId, 'This composition is currently exporting.')
        : { ...placeNewWindow(document, 'composition'), title: 'Composition', data: newFilm(readStoryboardFormat(document.windows, '')) }
      // Stored clips are matched to given ones by id, here and in replacedClip, and a lookup takes
      // the first match. Two clips with one id would share the same former clip.
      if (new Set(clips.map((clip) => clip.id)).size < clips.length) throw new Error('Clip IDs must be unique.')
      const stored = readCompositionClips(node.data.clips)
      // True for a clip from a source window whose given file differs from the stored one under
      // the same id. That can be a deliberate swap or a hash read before the clip was made anew,
      // so it is refused only when knowsFormerTakes also holds.
      const namesOtherTake = ({ id, blobHash }: (typeof given)[number]) =>
        blobHash && stored.some((clip) => clip.id === id && clip.sourceWindowId && clip.blobHash !== blobHash)
      if (given.some(namesOtherTake) && knowsFormerTakes(store, projectId, expectedRevision, node.id)) throw new Error(NODE_CHANGED)
      const hasFormat = stored.some((clip) => clip.sourceAspectRatioId)
      const edited = clips.map((clip) => {
        const file = store.blobs.getAssetFile(clip.blobHash)
        if (!file) throw new Error(`Clip asset ${clip.blobHash} is not accessible.`)
        if (clip.sourceWindowId && !findWindow(document, clip.sourceWindowId)) throw new Error('Clip source window was not found.')
        // A title that is put before them leaves the film in the format of its clips.
        const own = hasFormat ? undefined : readVideoFormat(file)
        // The ratio already stored for this clip id wins. The file's own format fills in only
        // where there is none, and only while no stored clip has a format.
        const { sourceAspectRatioId = own } = stored.find((known) => known.id === clip.id) ?? {}
        // What the clip itself carries goes last and wins: a clip cut to 5 seconds from a file of
        // 8 stays at 5, and one without a duration gets 8.
        return { ...setFields({ durationSeconds: file.durationSeconds, sourceAspectRatioId }), ...clip }
      })
      const start: CompositionData = { ...node.data, ...setFields({ aspectRatioId: aspectRatio, exportPresetId }) }
      // Places on the main track are closed up before the film is prepared, so that the duration
      // and the blocker are worked out from the final places.
      const prepared = prepareComposition(start, compactMainTrackClipsInSequence(edited), document.windows)
      const film = { ...prepared.data, ...recordReplacedWork(node.type, node.data, prepared.data) }
      // The film was built from the node's former data, so it is laid over empty data. Laid over
      // the old data, a field that preparation has dropped would come back.
      const next = withWindow(document, patchWindow({ ...node, title: title ?? node.title, data: {} }, film))
      // Connections are added before the edit is settled, so that settling sees the sources of new
      // clips as connected.
      const settled = settleAgentEdit(document, connectSources(next, node.id, edited))
      const revision = saveCanvas(store, canvas, settled)
      const shown = findWindow(settled, node.id)!
      noteSeenNodes(store, projectId, revision, [shown])
      // The record of replaced work is stored with the node but kept out of the answer.
      const data: CompositionData = withoutReplacedWork(shown.data)
      const replaced = windowId && replacedTimeline(node, shown)
      // Prepared once more from the saved data and the settled document, so that blocker, length
      // and warnings describe what is now stored and not what was sent.
      const result = prepareComposition(data, undefined, settled.windows)
      const cut = readCompositionClips(data.clips)
      const warnings = [
        warnOfOtherFiles(given, cut),
        warnOfBrokenLines(stored, cut, settled),
        warnOfLeftSounds(stored, cut),
        warnOfFilm(store, result),
      ]
      return {
        windowId: node.id,
        data: countMissingShots(data, node.id, settled),
        replaced: replaced || undefined,
        blocker: result.blocker && countMissingShots(result.blocker, node.id, settled),
        filmSeconds: result.durationSeconds,
        warning: warnings.filter(Boolean).join(' ') || undefined,
        revision,
      }
    },
  }),
  export_composition: defineTool({
    description:
      'Render the film of a composition node to an MP4, once every shot has its clip. With destinationPath also writes that file, never over another; without it the user saves the film with Download above its node. Can take minutes: pass waitSeconds, and call again while the status is "running". outdatedShotIndexes are shots that were changed after their clip was made. Costs nothing.',
    input: {
      projectId: id,
      windowId: id,
      destinationPath: destinationPath.optional(),
      waitSeconds: waitSeconds.optional(),
    },
    // Looks for an export under way first, then for a finished one that can answer this call, then
    // for a file already written, and renders only when none of them will do.
    async run({ destinationPath: chosen, waitSeconds, ...target }, services: ExportServices, callerHasGone) {
      const exportPath = chosen && (await expandHomePath(chosen))
      const { localStore: store, media } = services
      const exports = filmExports(store, target)
      // Waits for an export through collect and adds a warning if the node's cut is no longer the
      // one that was rendered. Warnings that the export itself brought along are kept, joined by a
      // space.
      const answer = async (film: FilmExport, underWay: object, copyOut?: (film: object) => Promise<object>) => {
        const told = await exports.collect(film, { waitSeconds, callerHasGone, underWay, copyOut })
        const warnings = [warnOfLaterCut(store, target, film.film), toText(toRecord(told).warning)].filter(Boolean)
        return { ...told, warning: warnings.join(' ') || undefined }
      }
      const written = exportPath && (await findWrittenFilm(store, target, exportPath))
      // A call that repeats the path of the known export is asking after that export, so its path
      // isn't prepared a second time. Another path is prepared here, before any waiting, so that
      // an unusable one fails early.
      const isNewPath = exportPath !== undefined && !written && exports.find()?.exportPath !== exportPath
      const copyOut = isNewPath ? await prepareExport(services, exportPath, 'video', ['mp4']) : undefined
      // Looked up again, because an export may have started or ended while the path was being
      // prepared.
      const earlier = exports.find()
      if (earlier && !earlier.hasEnded) {
        // A running export is joined, never doubled. If this call names a new path, the film is
        // copied there as well once it is ready, and the answer names that path.
        const copyToo = copyOut && (async (film: object) => (await copyOut(toText(toRecord(film).blobHash)), { ...film, exportPath }))
        return answer(earlier, { status: 'running', exportId: earlier.id, ...target }, copyToo)
      }
      const canvas = requireCanvas(store, target.projectId)
      const { data } = requireComposition(canvas, target.windowId, 'Composition export is already running.')
      const prepared = prepareComposition(data, undefined, canvas.document.windows)
      const { blocker, input, durationSeconds } = prepared
      if (input.clips.length > MAX_CLIPS) throw new Error('Composition exceeds the 200-clip export limit.')
      if (blocker) {
        // The blocker counts by clip numbers; the caller is told the storyboard's row numbers,
        // which are the ones it can act on.
        const told = countMissingShots(blocker, target.windowId, canvas.document)
        const wayOut =
          blocker.kind === 'missing_shots' ? '. Make their clips, or ask the user whether to leave them out with update_shot.' : ''
        throw new Error(`Composition is not ready: ${JSON.stringify(told)}${wayOut}`)
      }
      // Identifies the cut by everything that goes into the render. The history keeps it, and
      // findExported and recordExport compare against it.
      const film = fingerprint(input)
      // The path was free for the earlier export, and now holds its film, which nobody has heard of yet.
      const isWaiting = earlier?.exportPath === exportPath && (earlier?.film === film || (exportPath && (await isTaken(exportPath))))
      if (earlier && isWaiting) return answer(earlier, {})
      exports.forget()
      // A file at the path counts only if it holds the node's present result. It is then answered
      // further down without a render or a copy.
      const isWritten = written && written.blobHash === data.resultBlobHash
      // Covers a path that was not new above, such as that of an earlier export whose film is not
      // used for this call.
      const copyFilm = copyOut ?? (exportPath && !isWritten && (await prepareExport(services, exportPath, 'video', ['mp4'])))
      const surroundings = orderSurroundings(store, canvas)
      const outdated = readCompositionClips(data.clips).flatMap(({ sourceWindowId }) => {
        const source = findWindow(canvas.document, sourceWindowId)
        return showsOlderClip(source, surroundings) ? countShots(source!.data, canvas.document) : []
      })
      // Several clips can play the same shot: rows 3, 3 and 5 are told as 3 and 5.
      const outdatedShotIndexes = [...new Set(outdated)]

      const warning = warnOfFilm(store, prepared)
      if (isWritten) return { ...written, exportPath, outdatedShotIndexes, warning }
      const presetId = getCompositionExportPreset(data.exportPresetId).id
      // The closing records spread this one, so id, start time, preset and fingerprint stay the
      // same from start to end.
      const entry: CompositionExportRecord = { id: AGENT_EXPORT_PREFIX + randomUUID(), presetId, status: 'running', startedAt: now(), film }
      const render = async () => {
        // Has to come before the node is marked as composing: requireComposition takes an agent's
        // export that is not in this set for one that a crash left behind. Up to the first await
        // below, all this runs within the call to render, so no other call sees a half-started
        // export.
        liveAgentWork.add(entry.id)
        try {
          store.settings.noteAgentWork(target.projectId)
          recordExport(store, target, entry, { status: 'composing', activeExportId: entry.id, composeError: undefined })
          // An earlier render of the same cut is used if its file can still be found; otherwise
          // null leads on to a new render.
          const asset = findExported(store, data, film) ?? (await media.composeStoredVideo(input))
          // The copy is made before the export is recorded as complete, so a copy that fails makes
          // the whole export fail.
          if (copyFilm) await copyFilm(asset.blobHash)
          if (exportPath) store.settings.noteExportedFile(exportPath)
          const { blobHash: resultBlobHash, mimeType, sizeBytes } = asset
          recordExport(
            store,
            target,
            { ...entry, status: 'complete', finishedAt: now(), resultBlobHash, outputPath: exportPath },
            {
              ...{
                status: 'complete',
                activeExportId: undefined,
                composedAt: now(),
                resultBlobHash,
                resultUrl: createTovanAssetUrl(resultBlobHash),
              },
              ...{ resultMimeType: mimeType ?? undefined, resultSizeBytes: sizeBytes, resultDurationSeconds: durationSeconds },
            },
          )
          return { ...asset, exportPath, outdatedShotIndexes, warning }
        } catch (failure) {
          const error = failureMessage(failure)
          // The failure goes into the node for the interface, and is thrown again so that the call
          // waiting on this export hears of it too.
          recordExport(
            store,
            target,
            { ...entry, status: 'failed', finishedAt: now(), error },
            { status: 'failed', activeExportId: undefined, composeError: error },
          )
          throw failure
        } finally {
          liveAgentWork.delete(entry.id)
        }
      }
      // Registered without waiting for the render, so that a call whose waiting time runs out can
      // be followed by one that finds the same export.
      const started = exports.start({ id: entry.id, exportPath, film, result: render(), hasEnded: false })
      return answer(started, { status: 'running', exportId: entry.id, ...target, outdatedShotIndexes, warning })
    },
  }),
}

/** The numbers of the shots that a clip plays, as its storyboard counts them. */
function countShots(clip: VideoGenerationData, document: CanvasDocument): number[] {
  const source = findVideoSourceShot(clip, document)
  const { sourceScriptShotIndex: index } = clip
  // Without a shot in a storyboard the index stored with the clip is used, and a clip that has
  // neither counts for nothing.
  return source ? listRowNumbers(source.script, source.shot) : index === undefined ? [] : [index]
}

/** What a film waits for, counted in the same way. It is stored by the numbers of the clips, as the cutting room shows it. */
function countMissingShots<Told extends CompositionData | CompositionExportBlocker>(
  told: Told,
  filmId: string,
  document: CanvasDocument,
): Told {
  const scriptIds = new Set(getConnectedVideoSources(filmId, document).map(({ sourceScriptWindowId }) => sourceScriptWindowId))
  const [script, ...others] = [...scriptIds].flatMap((id) => mapGeneratedScripts(document.windows).get(id) ?? [])
  // With two storyboards connected, a row number would not say which one it belongs to, so the
  // stored numbers stay as they are. The same goes for a film without any.
  if (!script || others.length > 0) return told
  const count = (clipNumber: unknown) => {
    const shot = script.shots.find(({ index }) => index === clipNumber)
    return shot ? listRowNumbers(script, shot) : clipNumber
  }
  // Node data and blockers carry different ones of these lists, so only those present are
  // translated. A number that the storyboard doesn't know is kept, and clip numbers that fall on
  // the same row are told once.
  const names = ['missingShotIndexes', 'failedShotIndexes'].filter((name) => name in told)
  return { ...told, ...Object.fromEntries(names.map((name) => [name, [...new Set(toList(toRecord(told)[name]).flatMap(count))]])) }
}

/** The same cut needn't be rendered again, also after the film was another one in between. */
function findExported(store: LocalStore, { status, resultBlobHash, exportHistory }: CompositionData, film: string) {
  const earlier = () => readExportHistory(exportHistory).find((record) => record.film === film && record.resultBlobHash)?.resultBlobHash
  // While the status is complete, the node's result is taken without comparing fingerprints. This
  // relies on every change of the cut moving the status away from complete; after that the history
  // is searched by fingerprint.
  const blobHash = status === 'complete' ? resultBlobHash : earlier()
  return blobHash ? store.blobs.getAssetFile(blobHash) : null
}

const now = () => new Date().toISOString()

/** In the form in which the tool takes it back. What had no value keeps the new one. */
function replacedTimeline(node: CanvasWindow, shown: CanvasWindow) {
  const [before, after] = [timelineOf(node), timelineOf(shown)]
  const replaced = replacedFields(before, after, Object.keys(before))
  // The clips stay a whole list, even when only one has changed, because the tool drops any clip
  // that is left out.
  return replaced && 'clips' in replaced ? { ...replaced, clips: before.clips.map((clip) => replacedClip(clip, after.clips)) } : replaced
}

/** Only what has changed, where that is enough to bring the clip back. Places on the main track follow from its clips. */
function replacedClip(clip: CompositionClip, after: readonly CompositionClip[]): object {
  const current = after.find(({ id }) => id === clip.id)
  // Another file means that the whole former clip is needed. Fields that only the present clip has
  // are set to their plain value: if it now has volume 0.4 and the former had none, the answer
  // says 1, and a former 0.7 stays 0.7.
  if (current && current.blobHash !== clip.blobHash) return { ...pickPlain(current), ...clip }
  // A clip that was removed, or that has gained a field since, can't be described by changed
  // fields alone, so it is given in full.
  if (!current || Object.keys(current).some((name) => !(name in clip))) return clip
  const names = Object.keys(clip).filter((name) => name !== 'startOffset' || !isMainTrackClip(clip))
  // The id is there even if nothing else changed, since it holds the clip's place in the list.
  return { id: clip.id, ...replacedFields(clip, current, names) }
}

/** What a clip that gets another file would keep of these, if nobody said that there was nothing. */
const PLAIN = { mediaKind: 'video', volume: 1, muted: false, transitionIn: null, x: 0, y: 0, scale: 1 }
const pickPlain = (clip: CompositionClip) => Object.fromEntries(Object.entries(PLAIN).filter(([name]) => name in clip))

/**
 * Uses the names of the tool's input, so the stored aspectRatioId appears as aspectRatio.
 */
const timelineOf = ({ title, data }: CanvasWindow) =>
  setFields({ title, clips: readCompositionClips(data.clips), aspectRatio: data.aspectRatioId, exportPresetId: data.exportPresetId })

/** An export that a crash left behind locks nothing. */
function requireComposition({ document }: LoadedCanvas, windowId: string, whileExporting: string): CanvasWindow {
  const node = findWindow(document, windowId)
  if (node?.type !== 'composition') throw new Error('Composition node was not found.')
  const { status, activeExportId, exportHistory }: CompositionData = node.data
  if (status !== 'composing') return node
  // Without a matching record the empty text parses to NaN. Any comparison with NaN is false, so
  // such an interface export counts as not running.
  const startedAt = Date.parse(exportHistory?.find((entry) => entry.id === activeExportId)?.startedAt ?? '')
  // The interface's own exports end with the process too.
  const isRunning = isAgentExportId(activeExportId) ? liveAgentWork.has(activeExportId) : startedAt >= performance.timeOrigin
  if (isRunning) throw new Error(whileExporting)
  // The recovered data is only in the returned copy; it reaches the store when a caller saves the
  // node.
  return { ...node, data: recoverInterruptedComposition(node.data) }
}

/** The editor keeps a node's clip only while the node is connected. */
function connectSources(document: LoadedCanvas['document'], toWindowId: string, clips: readonly { sourceWindowId?: string }[]) {
  const connected = new Set(document.connections.flatMap((line) => (line.toWindowId === toWindowId ? line.fromWindowId : [])))
  // Two clips from one source get a single connection, and clips without a source need none.
  // Connections of clips that have left the timeline are not removed here.
  const missing = [...new Set(clips.flatMap(({ sourceWindowId }) => sourceWindowId ?? []))].filter((sourceId) => !connected.has(sourceId))
  const added = missing.map((fromWindowId) => ({ id: `connection_${randomUUID()}`, fromWindowId, toWindowId, createdAt: now() }))
  return { ...document, connections: [...document.connections, ...added] }
}

/** Each step reads the canvas again. An export that an edit has overtaken writes only its history, unless the cut is the same again. */
function recordExport(
  store: LocalStore,
  { projectId, windowId }: NodeTarget,
  entry: CompositionExportRecord,
  patch: CompositionData,
): void {
  const canvas = findCanvas(store, projectId)
  const node = canvas && findWindow(canvas.document, windowId)
  // The node may have been deleted during the render. Then there is nothing to record, and the
  // film still reaches the waiting call.
  if (!canvas || node?.type !== 'composition') return
  const { activeExportId, status } = node.data
  // Covers a cut that was changed during the render and then changed back: the node is idle with
  // no active export, but its fingerprint is that of this film, so the result belongs to it after
  // all.
  const isSameAgain = () => status === 'idle' && !activeExportId && identifyCut(node, canvas.document) === entry.film
  const isCurrent = entry.status === 'running' || activeExportId === entry.id || isSameAgain()
  // Only a starting export clears up what a crash left in the history. At the end the node may
  // still be marked as composing by this very export, which must not be taken for an interrupted
  // one.
  const { exportHistory } = entry.status === 'running' ? recoverInterruptedComposition(node.data) : node.data
  // If the export is no longer current, false spreads to nothing and only the history changes, so
  // a newer edit keeps its status and result.
  const patched = patchWindow(node, { ...(isCurrent && patch), exportHistory: updateCompositionExportHistory(exportHistory, entry) })
  saveCanvas(store, canvas, withWindow(canvas.document, patched))
}
