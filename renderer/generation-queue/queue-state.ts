import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveMediaGenerationMode } from '#schema/generation/generation-mode'
import { findMediaRun, isPurchase, isUpscaleRun, isWorldBound, type MediaRun } from '#schema/canvas/generation-run/index'
import { captureMediaGenerationSettings } from '#schema/canvas/media-generation-settings'
import { asNode } from '#schema/canvas/node-data'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import { asksForSameVideo, readStoredOrder } from '#schema/canvas/video-order/video-order'
import { readOrderedImageEdit } from '#schema/generation/image-edits'
import { isEqual } from '#schema/is-equal'
import type { GenerationSettings } from '#schema/records/generation-settings'
import type { TextLanguage } from '#schema/text-language'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { createFeatureState } from '../workbench/features/feature-state'
import { perEditor } from '../workbench/features/per-editor'

export interface QueueSurroundings {
  /** The settings are known and the workspace folder takes results. Until then nothing is started or given up. */
  canRun: boolean
  settings?: GenerationSettings | undefined
  cloudAccount?: CloudGenerationAccount | undefined
  /** Whose credits pay. */
  accountId?: string | undefined
}

export const queueSurroundings = createFeatureState<QueueSurroundings>({ canRun: false })

/** The runs that are being executed here, by their keys and as they were queued; a video as it was ordered. */
export const executedRuns = perEditor(() => new Map<string, MediaRun>())

/** The runs that this page has begun. Like the undo history it outlives the editor: redo can bring a node back as it was queued. */
export const purchasedRunKeys = new Set<string>()

/** Whether the user has stopped waiting for the node's picture while it goes on being made, and paid for. */
export function isStoppedImageComing(editor: CanvasEditor, windowId: string): boolean {
  const run = findMediaRun(editor.documentRef.current, windowId)
  return run?.kind === 'image' && run.state.status === 'idle' && executedRuns(editor).has(run.key)
}

/** The run that makes the very picture or clip that is queued: whoever stopped waiting for it has paid for it all the same. */
export function findRunOfSameOrder(editor: CanvasEditor, queued: MediaRun): MediaRun | undefined {
  const underWay = [...executedRuns(editor).values()].filter(({ kind, node }) => kind === queued.kind && node.id === queued.node.id)
  if (underWay.length === 0 || !isPurchase(queued)) return undefined
  if (queued.kind === 'image') {
    const order = describePicture(editor, queued)
    return order && underWay.find((run) => isEqual(describePicture(editor, run), order))
  }
  const { documentRef, get } = editor
  const node = isUpscaleRun(queued) ? undefined : asNode(queued.node, 'video-generation')
  const next = node && planVideoOrder(node, { document: documentRef.current, world: get().activeWorld })
  return underWay.find((run) => {
    const made = run.kind === 'video' && !isUpscaleRun(run) ? readStoredOrder(run.state.generationOrder) : undefined
    return made && next && asksForSameVideo(made, next)
  })
}

function describePicture(editor: CanvasEditor, run: MediaRun) {
  const { kind, state } = run
  if (kind !== 'image' || !isWorldBound(state) || readOrderedImageEdit(state) || !isPurchase(run)) return undefined
  return { ...captureMediaGenerationSettings(state), generationMode: getRunMode(editor, run) }
}

/** A queued video waits for the cloud's list of models. */
export const needsCloudAccount = createFeatureState(false)

export const insufficientCreditsDialogOpen = createFeatureState(false)

export const isCloudAllowed = (editor: CanvasEditor) => queueSurroundings.get(editor).settings?.cloudGenerationAllowed === true

export const getRunMode = (editor: CanvasEditor, { state }: MediaRun) =>
  resolveMediaGenerationMode(state, editor.get().generationModeDefault, isCloudAllowed(editor))

export const getPromptLocale = (editor: CanvasEditor): TextLanguage => (editor.get().locale === 'zh' ? 'zh' : 'en')
