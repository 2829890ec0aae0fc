import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveMediaGenerationMode } from '#schema/generation/generation-mode'
import { findMediaRun, isPurchase, isWorldBound, type MediaRun } from '#schema/canvas/generation-run/index'
import { captureMediaGenerationSettings } from '#schema/canvas/media-generation-settings'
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
}

export const queueSurroundings = createFeatureState<QueueSurroundings>({ canRun: false })

/** The runs that are being executed here, by their keys and as they were queued. */
export const executedRuns = perEditor(() => new Map<string, MediaRun>())

/** Whether the user has stopped waiting for the node's picture while it goes on being made, and paid for. */
export function isStoppedImageComing(editor: CanvasEditor, windowId: string): boolean {
  const run = findMediaRun(editor.documentRef.current, windowId)
  return run?.kind === 'image' && run.state.status === 'idle' && executedRuns(editor).has(run.key)
}

/** The run that makes the very picture that is queued for an asset: whoever stopped waiting for it has paid for it all the same. */
export function findRunOfSamePicture(editor: CanvasEditor, queued: MediaRun): MediaRun | undefined {
  function describeOrder(run: MediaRun) {
    const { kind, node, state } = run
    if (kind !== 'image' || !isWorldBound(state) || readOrderedImageEdit(state) || !isPurchase(run)) return undefined
    return { ...captureMediaGenerationSettings(state), windowId: node.id, generationMode: getRunMode(editor, run) }
  }
  const order = describeOrder(queued)
  return order && [...executedRuns(editor).values()].find((run) => isEqual(describeOrder(run), order))
}

/** A queued video waits for the cloud's list of models. */
export const needsCloudAccount = createFeatureState(false)

export const insufficientCreditsDialogOpen = createFeatureState(false)

export const isCloudAllowed = (editor: CanvasEditor) => queueSurroundings.get(editor).settings?.cloudGenerationAllowed === true

export const getRunMode = (editor: CanvasEditor, { state }: MediaRun) =>
  resolveMediaGenerationMode(state, editor.get().generationModeDefault, isCloudAllowed(editor))

export const getPromptLocale = (editor: CanvasEditor): TextLanguage => (editor.get().locale === 'zh' ? 'zh' : 'en')
