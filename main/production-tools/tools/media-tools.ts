/*
 * Lists the takes of a canvas node, puts an earlier take or another stored file on it, reads
 * frames from stored videos and writes media out to files. Both tools that change a node go the
 * same way: requireCanvas reads the canvas, findShownMedia notes what the node shows, showVersion
 * makes the new document, and commitCanvasMediaVersion gets it with the revision that was read.
 * The note must come before the commit, as the answer uses it to tell the way back. Exports settle
 * their destination before they compose, pack or copy anything.
 */
import { randomUUID } from 'node:crypto'
import { constants, copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { listEarlierPictures } from '#schema/canvas/chosen-take'
import { readOwnPrompt } from '#schema/canvas/script-linked-prompt'
import { describeShownMedia } from '#schema/canvas/shown-media-version'
import { readStoredOrder } from '#schema/canvas/video-order/video-order'
import { readString } from '#schema/record-reading'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { expandHomePath } from '../../platform/app-life'
import { inTemporaryFolder } from '../../platform/temporary-folder'
import type { LocalStore } from '../../store'
import { followChange } from '../canvas/follow-change'
import { findCanvas, findWindow, requireCanvas } from '../canvas/project-canvas'
import { MEDIA_KINDS, showVersion } from '../canvas/show-version'
import { findClipData, findShotOfNode } from '../canvas/video-target'
import { destinationPath, prepareExport, resolveDestination } from '../export-destination'
import { blobHash, id, text } from '../input-fragments'
import { findMedia, findProject, found, nameThem } from '../lookups'
import { replacedFields } from '../replaced-fields'
import { defineTool } from '../tool'
import { MAX_CLIPS } from './composition-tools'
import { composeClip } from './given-clips'

const node = { projectId: id, windowId: id }
/** Each call changes one node, whose history keeps what it showed. So several can go out at once, and no edit beside them stops one. */
const anyRevision = z.int().min(0).optional().describe('Not needed.')
const evenSize = z.int().min(64).max(3840).multipleOf(2).optional()
/**
 * One to three digits and a unit: "8M" and "192k" pass, while "2500k", "1.5M" and a bare "800000"
 * are refused.
 */
const bitrate = z
  .string()
  .regex(/^\d{1,3}[kKmM]$/)
  .optional()
/**
 * Cuts the looks of characters, scenes and props as well as prompts, in characters.
 */
const LONGEST_PROMPT = 200

/**
 * Told when the clip turns out to have its own prompt after an earlier version is shown.
 */
const ROWS_STAY =
  "The clip has its own prompt again. The storyboard keeps what it says now, and new prompts are composed from that: take back with update_shot what was changed in its rows for the other version, and pass the clip's own prompt in the same call."

export const mediaTools = {
  list_canvas_media_versions: defineTool({
    description: 'List every picture or video that a node has had, newest first.',
    input: { ...node, view: z.enum(['summary', 'full']).default('summary').describe('"full" tells all about how each was made.') },
    run({ projectId, windowId, view }, { localStore }) {
      // An unknown project gives an empty list here, not an error.
      const versions = findProject(localStore, projectId) ? localStore.mediaVersions.listCanvasMediaVersions(projectId, windowId) : []
      // The looks are worked out from the whole version, because the summary drops the snapshot
      // they are read from.
      return view === 'full'
        ? versions
        : versions.map((version) => ({ ...summarizeVersion(version), looks: earlierLooks(localStore, version) }))
    },
  }),
  activate_canvas_media_version: defineTool({
    description:
      'Show an earlier version on its node. The film follows. A clip brings back its prompt, lines and length: shot tells those that were others.',
    input: {
      ...node,
      blobHash: blobHash.optional().describe('Of the version to show.'),
      versionId: text.optional(),
      expectedRevision: anyRevision,
    },
    // expectedRevision is accepted but not read: the commit below uses the revision of the canvas
    // as this call finds it.
    run({ projectId, windowId, blobHash, versionId }, { localStore: store }) {
      const versions = store.mediaVersions.listCanvasMediaVersions(projectId, windowId)
      // versionId wins when both are given. A blobHash takes the first match, which matters when
      // the same file is in the history twice. With neither, nothing matches and the error says
      // what to give.
      const version = found(
        versions.find((candidate) => (versionId ? candidate.id === versionId : candidate.blobHash === blobHash)),
        'Media version',
        versionId ?? blobHash ?? '(give its blobHash)',
      )
      const canvas = requireCanvas(store, projectId)
      const target = { projectId, canvasWindowId: windowId }
      const shown = findShownMedia(store, target)
      // A function, because the shot is read twice: before the version is shown and after the
      // commit.
      const readShot = () => store.production.getShot(findShotOfNode(store, target) ?? '')
      const before = readShot()
      const document = showVersion(store, canvas, version)
      const activated = summarizeVersion(store.mediaVersions.commitCanvasMediaVersion(version, document, canvas.revision))
      const after = readShot()
      // Needs both readings, so a node without a shot answers no shot at all.
      const shot = before && after ? replacedFields(after, before, ['prompt', 'dialogue', 'durationSeconds']) : undefined
      // Looks at the clip as the commit has left it, so it must stay below that line.
      const isBesideShot = after && followChange(() => readOwnPrompt(findClipData(store, { shotId: after.id })))
      const looks = earlierLooks(store, version)
      // Either sentence may stand alone. With neither, the empty string becomes undefined and
      // there is no warning.
      const warning =
        [isBesideShot && ROWS_STAY, looks && `It shows another look than the present one of ${nameThem(Object.keys(looks))}.`]
          .filter(Boolean)
          .join(' ') || undefined
      return { ...activated, looks, shot, replaced: shown && { blobHash: shown.blobHash }, warning }
    },
  }),
  replace_canvas_media: defineTool({
    description: 'Put a stored image or video on a node of its kind. The earlier one stays in the history.',
    input: {
      ...node,
      blobHash,
      expectedRevision: anyRevision,
      source: z.enum(['uploaded', 'edited', 'enhanced']).default('uploaded'),
      width: z.int().positive().optional(),
      height: z.int().positive().optional(),
    },
    // expectedRevision is taken out by name so that it doesn't slip into the stored version with
    // the rest of the input.
    run({ expectedRevision: _any, width, height, ...input }, { localStore: store }) {
      const canvas = requireCanvas(store, input.projectId)
      // The node decides which kind of asset is looked up. If it has no media kind, the lookup is
      // skipped and the same error answers as for a missing file.
      const mediaKind = MEDIA_KINDS[findWindow(canvas.document, input.windowId)?.type ?? '']
      const file = mediaKind && findMedia(store, input.blobHash, mediaKind)
      if (!file) throw new Error('An accessible asset of the same media type is required.')
      const createdAt = new Date().toISOString()
      // Shaped like a generated take, with a run id of its own but no task. A size given by the
      // caller goes before that of the file, and null stands for unknown. The snapshot holds no
      // prompt, so the summary has none to tell.
      const version: LocalCanvasMediaVersion = {
        ...input,
        ...{ id: randomUUID(), mediaKind, mimeType: file.mimeType, sizeBytes: file.sizeBytes, isCurrent: true, createdAt },
        width: width ?? file.width ?? null,
        height: height ?? file.height ?? null,
        durationSeconds: file.durationSeconds ?? null,
        generationRunId: randomUUID(),
        generationTaskId: null,
        generationSnapshot: { assetFilePath: file.filePath, completedAt: createdAt },
      }
      const shown = findShownMedia(store, { ...input, canvasWindowId: input.windowId })
      const document = showVersion(store, canvas, version)
      const replacing = summarizeVersion(store.mediaVersions.commitCanvasMediaVersion(version, document, canvas.revision, true))
      // windowId and blobHash from what was shown, with the projectId, are all that the other tool
      // needs. A node that showed nothing has no undo.
      return { ...replacing, undo: shown && { tool: 'activate_canvas_media_version', args: { projectId: input.projectId, ...shown } } }
    },
  }),
  get_video_frame_metadata: defineTool({
    description: 'Measure a stored video: size, duration, frame rate, frames.',
    input: { videoBlobHash: blobHash },
    run: (video, { media }) => media.getStoredVideoFrameMetadata(video),
  }),
  extract_video_frame: defineTool({
    description:
      'Save a frame of a stored video as a PNG and answer its blobHash: the zero-based frameIndex, a representative poster, or the tail, from which the next shot can continue.',
    input: {
      videoBlobHash: blobHash,
      mode: z.enum(['frame', 'poster', 'tail']).default('frame'),
      frameIndex: z.int().min(0).optional(),
      predecessorWindowId: id.optional(),
      predecessorShotId: id.optional(),
    },
    // Only the tail mode uses the predecessor ids. Without a window id, the video's own hash
    // stands in for it.
    run({ videoBlobHash, mode, frameIndex, predecessorWindowId = videoBlobHash, predecessorShotId }, { media }) {
      if (mode === 'poster') return media.extractStoredVideoPosterFrame({ videoBlobHash })
      if (mode === 'tail') return media.extractStoredVideoTailFrame({ videoBlobHash, predecessorWindowId, predecessorShotId })
      // Compared with undefined because 0 is a valid index, that of the first frame.
      if (frameIndex === undefined) throw new Error('frameIndex is required in frame mode.')
      return media.extractStoredVideoFrame({ videoBlobHash, frameIndex })
    },
  }),
  compose_video: defineTool({
    description:
      'Join stored clips into an MP4 that belongs to no node, such as a teaser. The film of an episode comes from export_composition. With a size, sound, overlays or offsets every clip needs trimStart and trimEnd. Never overwrites a file.',
    input: {
      clips: z.array(composeClip).min(1).max(MAX_CLIPS),
      width: evenSize,
      height: evenSize,
      fps: z.int().min(1).max(60).optional(),
      videoBitrate: bitrate,
      audioBitrate: bitrate,
      destinationPath: destinationPath.optional(),
    },
    async run({ destinationPath: chosen, ...request }, services) {
      const exportPath = chosen && (await expandHomePath(chosen))
      // Comes before the composing, so that a refused path ends the call before any clips are
      // joined.
      const copyOut = exportPath ? await prepareExport(services, exportPath, 'video', ['mp4']) : undefined
      const asset = await services.media.composeStoredVideo(request)
      // Without a chosen path there is nothing to copy, and the video is answered as a stored
      // asset alone.
      await copyOut?.(asset.blobHash)
      return { ...asset, exportPath }
    },
  }),
  export_media_file: defineTool({
    description: 'Copy a stored image, video or sound to a file. Never overwrites one.',
    input: { blobHash, kind: z.enum(['image', 'video', 'audio']), destinationPath },
    async run({ blobHash, kind, destinationPath }, services) {
      const filePath = await expandHomePath(destinationPath)
      const copyOut = await prepareExport(services, filePath, kind)
      await copyOut(blobHash)
      return { status: 'exported', filePath }
    },
  }),
  export_media_package: defineTool({
    description: 'Export up to 200 stored images and videos as one .zip file. Never overwrites one.',
    input: {
      items: z
        .array(z.object({ blobHash, kind: z.enum(['image', 'video']), fileName: id.optional() }))
        .min(1)
        .max(200),
      destinationPath,
    },
    async run({ items, destinationPath }, { localStore: store, media }) {
      const filePath = await expandHomePath(destinationPath)
      // One missing asset among 200 ends the call here, before anything is packed.
      const files = items.map((item) => found(store.blobs.getAssetFile(item.blobHash), 'Asset', item.blobHash))
      const destination = await resolveDestination(store.userDataFolder, filePath, ['zip'])
      await inTemporaryFolder('tovan-mcp-export-', async (folder) => {
        const packed = join(folder, 'media.zip')
        // The last argument is asked where to write, and answers with the temporary path instead
        // of the final one.
        await media.exportStoredMediaPackage({ items }, files, async () => packed)
        // Fails if the destination exists, even if it appeared while the package was being made.
        // It belongs inside the callback, where the temporary folder is still in use.
        await copyFile(packed, destination, constants.COPYFILE_EXCL)
      })
      return { status: 'exported', filePath, itemCount: items.length }
    },
  }),
}

/** What a node shows, as `activate_canvas_media_version` brings it back. */
export function findShownMedia(
  store: LocalStore,
  { projectId, canvasWindowId: windowId }: { projectId?: string; canvasWindowId?: string },
) {
  // Any step may find nothing: an id left out, no canvas, no such node, or a node without media.
  // Each ends in undefined, not in an error.
  const canvas = projectId && windowId ? findCanvas(store, projectId) : undefined
  const node = canvas && findWindow(canvas.document, windowId)
  const blobHash = node && describeShownMedia(canvas.project.id, node)?.blobHash
  return blobHash ? { windowId, blobHash } : undefined
}

/** What tells one version from another. How one was made has thousands of characters. */
function summarizeVersion({
  blobHash,
  source,
  isCurrent,
  createdAt,
  width,
  height,
  durationSeconds,
  generationSnapshot,
}: LocalCanvasMediaVersion) {
  // The snapshot's own prompt counts only if its generationSource has neither of the two.
  const prompt = readString(generationSnapshot.generationSource, 'originalPrompt', 'prompt') ?? readString(generationSnapshot, 'prompt')
  return { blobHash, source, isCurrent, createdAt, width, height, durationSeconds, prompt: prompt?.slice(0, LONGEST_PROMPT) }
}

/** How the characters, scenes and props looked that have another picture now. The prompts of such takes are often the same. */
function earlierLooks(store: LocalStore, { projectId, generationSnapshot }: LocalCanvasMediaVersion): Record<string, string> | undefined {
  const world = store.worlds.getWorld(findProject(store, projectId)?.activeWorldId ?? '')
  // Sets the order stored when the version was made against the world as it is now.
  const looks = listEarlierPictures(readStoredOrder(generationSnapshot.generatedOrder), world).flatMap(({ name, picture }) => {
    // The first of them tells the clothes as well.
    const look = readString(picture.generationSource.assetTexts, 'imagePrompt', 'sourcePrompt', 'visualDescription') ?? picture.description
    // An entry without a name or without any text is dropped, as there would be nothing to tell.
    return name && look ? [[name, look.slice(0, LONGEST_PROMPT)]] : []
  })
  // Undefined instead of an empty object, which would count as true and bring up the warning about
  // another look.
  return looks.length > 0 ? Object.fromEntries(looks) : undefined
}
