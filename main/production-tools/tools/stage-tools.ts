/*
 * Gives an agent the tools to read a project's canvas, to read and edit the 3D director stages on
 * it, and to render the cameras of a stage onto image nodes. Each run starts from requireCanvas,
 * and a single stage is looked up with requireStage. An edit merges what was sent into the stored
 * stage data, then saves the whole document and answers with its new revision. Nodes shown whole
 * to the agent, and the stage it has just edited, are noted with their revision by noteSeenNodes.
 * A capture waits for the render worker, so it reads the canvas afresh afterwards.
 */
import { z } from 'zod'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { recordReplacedWork } from '#schema/canvas/replaced-work/index'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { findFreePosition } from '#schema/canvas/free-position'
import { getDefaultMediaNodeSize } from '#schema/canvas/node-sizes'
import {
  createInitialDirectorStageData,
  type DirectorStageData,
  normalizeDirectorStageData,
} from '#schema/production/director-stage/director-stage'
import { persistDirectorStageCaptures } from '#schema/production/director-stage/director-stage-capture'
import { touchDirectorStageCameras } from '#schema/production/director-stage/director-stage-editing'
import {
  DIRECTOR_STAGE_ACTOR_PRESETS,
  DIRECTOR_STAGE_PALETTES,
  DIRECTOR_STAGE_POSE_PRESETS,
  DIRECTOR_STAGE_PRIMITIVE_PRESETS,
} from '#schema/production/director-stage/director-stage-presets'
import { setFields } from '#schema/production/set-fields'
import { describeShownMedia } from '#schema/canvas/shown-media-version'
import { freezeLocalOperationAccess } from '../../media'
import { listWholeNodes, MAX_WHOLE_NODES, readCanvasProjection, showNode } from '../canvas/canvas-projection'
import { createMediaWindow, findWindow, patchWindow, placeNewWindow, requireCanvas, saveCanvas, withWindow } from '../canvas/project-canvas'
import { readFormatOfProject } from '../canvas/episode-format'
import { noteSeenNodes } from '../canvas/seen-nodes'
import { assetKind, expectedRevision, id, videoAspectRatio } from '../input-fragments'
import { found } from '../lookups'
import { replacedFields } from '../replaced-fields'
import { defineTool } from '../tool'

/**
 * Both limits bound the lists that update_director_stage accepts, and the capture checks them
 * again on the stored stage. The error message there spells out 12 and 50 as text, so it has to
 * change along with these.
 */
export const MAX_STAGE_CAMERAS = 12
export const MAX_STAGE_OBJECTS = 50

const vector = z.array(z.number()).length(3)

/**
 * The schema does not tie the presets to the kind, and of the transform only the position is
 * required. What was left out stays absent until normalizeDirectorStageData gets the list.
 */
const stageObject = z.object({
  id,
  kind: z.enum(['actor', 'primitive']),
  name: z.string(),
  actorPreset: z.enum(DIRECTOR_STAGE_ACTOR_PRESETS).optional(),
  primitivePreset: z.enum(DIRECTOR_STAGE_PRIMITIVE_PRESETS).optional(),
  pose: z.enum(DIRECTOR_STAGE_POSE_PRESETS).optional(),
  palette: z.enum(DIRECTOR_STAGE_PALETTES).optional(),
  transform: z.object({ position: vector, rotation: vector.optional(), scale: vector.optional() }),
  visible: z.boolean().optional(),
  locked: z.boolean().optional(),
  worldBinding: z.object({ kind: assetKind, entityId: id, entityRevision: z.int().optional() }).optional(),
})

/**
 * aspectRatioId may be left out: update_director_stage then fills it from the stored camera of the
 * same id, or from the project's format.
 */
const stageCamera = z.object({
  id,
  name: z.string(),
  position: vector,
  target: vector,
  fov: z.number().positive().optional().describe('Vertical, in degrees.'),
  roll: z.number().optional(),
  aspectRatioId: videoAspectRatio.optional(),
})

export const stageTools = {
  get_canvas_document: defineTool({
    description:
      'Read a project\'s canvas and its revision: a line for each node, with a query on title or type those that fit, with windowIds up to 32 whole nodes. view "full" answers the whole document, which can be very large.',
    input: {
      projectId: id,
      view: z.enum(['summary', 'full']).optional(),
      query: z.string().optional(),
      windowIds: z.array(id).max(MAX_WHOLE_NODES).optional(),
      offset: z.int().min(0).optional(),
      limit: z.int().min(1).optional(),
    },
    // Only nodes that the projection holds whole are noted as seen. One that the agent knows just
    // from its summary line does not count.
    run({ projectId, ...options }, { localStore }) {
      const { document, revision } = requireCanvas(localStore, projectId)
      const projection = readCanvasProjection(document, revision, options)
      noteSeenNodes(localStore, projectId, revision, listWholeNodes(projection))
      return projection
    },
  }),
  get_director_stage: defineTool({
    description: "Read a project's 3D director stages, or one of them, and the canvas revision.",
    input: { projectId: id, windowId: id.optional() },
    // With a windowId, an id that is no stage is an error; without one, a canvas that has no
    // stages answers with an empty list.
    run({ projectId, windowId }, { localStore }) {
      const { document, revision } = requireCanvas(localStore, projectId)
      const stages = windowId ? [requireStage(document, windowId)] : document.windows.filter(isStage)
      noteSeenNodes(localStore, projectId, revision, stages)
      return { revision, stages: stages.map(showNode) }
    },
  }),
  update_director_stage: defineTool({
    description:
      'Create or edit a 3D stage on which a shot is blocked with figures and cameras. objects and cameras each replace the whole list. Metres, y up, the ground at y=0; rotations are Euler angles in radians.',
    input: {
      projectId: id,
      windowId: id.optional().describe('Omit to create a stage.'),
      expectedRevision,
      title: id.optional(),
      objects: z.array(stageObject).max(MAX_STAGE_OBJECTS).optional(),
      cameras: z.array(stageCamera).max(MAX_STAGE_CAMERAS).optional(),
      activeCameraId: id.nullable().optional(),
      background: z.enum(['dark', 'light', 'transparent']).optional(),
      gridVisible: z.boolean().optional(),
    },
    run({ projectId, windowId, expectedRevision, title, background, gridVisible, ...lists }, { localStore: store }) {
      const canvas = requireCanvas(store, projectId, expectedRevision, windowId)
      // A new stage has its place and id already, but is not on the canvas until withWindow adds
      // it to the saved document. Its default title gives way to a title that was sent.
      const node = windowId
        ? requireStage(canvas.document, windowId)
        : { ...placeNewWindow(canvas.document, 'director-stage'), title: 'Director Stage' }
      const stored = windowId ? normalizeDirectorStageData(node.data) : createInitialDirectorStageData(canvas.project.activeWorldId)
      // An empty list differs from an omitted one: [] clears the objects, while undefined keeps
      // the stored ones.
      const objects = lists.objects ?? stored.objects
      // Finds the format for a camera by its id. If camera a is stored and sent again without a
      // format, it keeps the one it has; a camera b that the stage did not know gets that of the
      // project.
      const formatOf = (cameraId: string) =>
        stored.cameras.find((camera) => camera.id === cameraId)?.aspectRatioId ?? readFormatOfProject(store, canvas.document, projectId)
      // The format stands before the spread, so that one the agent has sent overrides it.
      const cameras = lists.cameras?.map((camera) => ({ aspectRatioId: formatOf(camera.id), ...camera })) ?? stored.cameras
      // Each list is checked by itself, so an object and a camera may share an id, but two cameras
      // may not.
      if ([objects, cameras].some((list) => hasRepeats(list.map((item) => item.id))))
        throw new Error('Duplicate object/camera IDs are not allowed.')
      // Omitting activeCameraId keeps the stored choice, except on a new stage that comes with its
      // own cameras: the initial choice need not be among them, so none is active. Null clears the
      // choice in either case.
      const isActiveKept = lists.activeCameraId === undefined && (windowId !== undefined || !lists.cameras)
      const activeCameraId = isActiveKept ? stored.activeCameraId : (lists.activeCameraId ?? undefined)
      // This also guards a kept choice. An agent that replaces the cameras and drops the active
      // one, without naming another or null, gets this error instead of a stage that points to a
      // missing camera.
      if (activeCameraId && !cameras.some((camera) => camera.id === activeCameraId)) throw new Error('Active camera was not found.')
      const stage = { ...stored.stage, ...setFields({ background, gridVisible }) }
      const updated = normalizeDirectorStageData({ ...stored, stage, objects, cameras, activeCameraId })
      // Captures that are under way, or that the user has yet to send, no longer show the stage.
      const data = lists.objects || lists.cameras || background ? touchDirectorStageCameras(updated) : updated
      // The node goes in with empty data and the patch brings all of the new data, so a key that
      // only the old data had is not carried over. recordReplacedWork still compares against the
      // old data, from node.
      const edited = patchWindow(
        { ...node, title: title ?? node.title, data: {} },
        { ...data, ...recordReplacedWork(node.type, node.data, { ...data }) },
      )
      const revision = saveCanvas(store, canvas, withWindow(canvas.document, edited))
      noteSeenNodes(store, projectId, revision, [edited])
      // Both sides go through describeStage, so the former values carry the names of the tool's
      // own arguments and can be sent back to it. A new stage has replaced nothing.
      const replaced = windowId && replacedFields(describeStage(stored), describeStage(data))
      return { windowId: node.id, data, revision, replaced: replaced || undefined }
    },
  }),
  capture_director_stage: defineTool({
    description:
      "Render the chosen cameras of a stage, or all, at 1920×1080, each onto an image node. Pass a picture's blobHash to a generation with referenceRole spatial_guide. Costs nothing.",
    input: { projectId: id, windowId: id, cameraIds: z.array(id).min(1).max(MAX_STAGE_CAMERAS).optional() },
    async run({ projectId, windowId, cameraIds: chosen }, { localStore: store, renderWorker }) {
      // Taken before the first wait. The render may last a while, and storeGeneratedAsset calls
      // the check again before it stores a picture.
      const assertAccess = freezeLocalOperationAccess(store)
      const canvas = requireCanvas(store, projectId)
      const data = normalizeDirectorStageData(requireStage(canvas.document, windowId).data)
      const known = data.cameras.map((camera) => camera.id)
      const cameraIds = chosen ?? known
      // An empty choice is refused by the schema already, so a length of 0 here means that no
      // cameras were chosen and the stage has none.
      if (cameraIds.length === 0 || hasRepeats(cameraIds) || !cameraIds.every((cameraId) => known.includes(cameraId))) {
        throw new Error('Select valid, unique director-stage cameras.')
      }
      // The whole stage counts, not the chosen cameras, because all of its data goes to the
      // worker: a stage with 13 cameras is refused even if one is asked for.
      if (known.length > MAX_STAGE_CAMERAS || data.objects.length > MAX_STAGE_OBJECTS) {
        throw new Error('Director stage exceeds capture budget (12 cameras / 50 objects per scene).')
      }
      // Runs over the nodes that the stage's lines lead to, before anything is drawn or stored, so
      // that it deals with the media they show at this point.
      for (const line of canvas.document.connections) {
        if (line.fromWindowId === windowId) store.mediaVersions.ensureCanvasMediaVersion(projectId, line.toWindowId)
      }
      const { captures } = await renderWorker.runDesktopRenderJob({ kind: 'capture_director_stage', data, cameraIds })
      // Image windows made during this capture that the saved document may not hold yet.
      const added: CanvasWindow[] = []
      const outputs = await persistDirectorStageCaptures(
        {
          projectId,
          activeWorldId: canvas.project.activeWorldId,
          // Read at each call, as the document in canvas dates from before the render.
          getDocument: () => requireCanvas(store, projectId).document,
          imageSize: getDefaultMediaNodeSize(),
          // The windows in added count as taken, too. Otherwise two pictures offered the same
          // position before the document is saved would both find it free and lie on top of each
          // other.
          createImageWindow(position, zIndex) {
            const taken = [...requireCanvas(store, projectId).document.windows, ...added]
            const place = findFreePosition(position, getDefaultMediaNodeSize(), taken)
            added.push(createMediaWindow('image-generation', place, zIndex))
            return added.at(-1)!
          },
          async storeGeneratedAsset(picture) {
            assertAccess()
            const stored = await store.assets.storeGeneratedAsset(picture)
            return { ...stored, mimeType: picture.mimeType, previewUrl: createTovanAssetUrl(stored.blobHash) }
          },
          // What the user has changed while the cameras were drawn is in it.
          saveDocument: async (document) => saveCanvas(store, requireCanvas(store, projectId), document as CanvasDocument),
        },
        windowId,
        captures,
      )
      // Read again after the captures were saved, so that the loop sees the image nodes as they
      // now are and the answer has the latest revision. An output whose node is gone, or shows no
      // media to describe, gets no version.
      const { document, revision } = requireCanvas(store, projectId)
      for (const output of outputs) {
        const node = findWindow(document, output.windowId)
        const version = node && describeShownMedia(projectId, node)
        if (version)
          store.mediaVersions.upsertCanvasMediaVersion({
            ...version,
            source: 'generated',
            generationRunId: null,
            createdAt: output.capturedAt,
          })
      }
      return { outputs, revision }
    },
  }),
}

const isStage = ({ type }: CanvasWindow) => type === 'director-stage'

/** What an agent sets of a stage, under the names of its tool. */
const describeStage = ({ objects, cameras, activeCameraId, stage: { background, gridVisible } }: DirectorStageData) => ({
  objects,
  cameras: cameras.map(({ contentVersion: _mark, ...camera }) => camera),
  ...{ activeCameraId, background, gridVisible },
})

/**
 * A set drops repeats: a, b, a leaves 2 of 3 ids, so the answer is true. An empty list has none.
 */
const hasRepeats = (ids: readonly string[]) => new Set(ids).size < ids.length

/**
 * The type has to fit as well as the id, so the id of an image node is treated like an unknown
 * one.
 */
function requireStage({ windows }: CanvasDocument, windowId: string): CanvasWindow {
  return found(
    windows.find((window) => window.id === windowId && isStage(window)),
    'Director stage',
    windowId,
  )
}
