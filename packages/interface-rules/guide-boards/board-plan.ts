import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode, type CanvasNode } from '#schema/canvas/node-data'
import { findScriptGuideBoardWindowsForShot } from '#schema/canvas/script-reference-windows'
import { findScriptShot, isStoryboardGuideBoard, readGuideBoardBinding } from '#schema/canvas/script-shots'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import type { GuideBoardShotSource } from './board-source'

export interface GuideBoardRequest extends GuideBoardShotSource {
  /** The board to generate again. Without it a shot's existing board is only pointed out. */
  boardWindowId?: string | undefined
  sourceVideoWindowId?: string | undefined
}

export interface GuideBoardPlan {
  scriptNode: CanvasNode<'script'>
  script: GeneratedScript
  shot: GeneratedScriptShot
  /** Nothing for a new one. */
  board: CanvasNode<'image-generation'> | undefined
  /** The video that the board is drawn from. */
  video: CanvasNode<'video-generation'> | undefined
  /** Those that will follow the board. */
  videos: CanvasWindow[]
  /** A board that a video asks for stands above it. */
  standsAtVideo: boolean
}

export type GuideBoardRefusal =
  { refusal: 'sourceMissing' | 'invalidNode' | 'sourceLocked' | 'alreadyGenerating' } | { refusal: 'alreadyExists'; boardWindowId: string }

/** One shot has one board, and a board never changes its shot. Null when there is no script. */
export function planGuideBoard({ windows }: CanvasDocument, request: GuideBoardRequest): GuideBoardPlan | GuideBoardRefusal | null {
  const { scriptWindowId, boardWindowId, sourceVideoWindowId } = request
  const scriptNode = asNode(indexWindows(windows).get(scriptWindowId), 'script')
  const script = scriptNode?.data.script
  if (!scriptNode || !script) return null
  const shot = findScriptShot(script, request.shotId, request.shotIndex)
  if (!shot) return { refusal: 'sourceMissing' }

  const board = asNode(indexWindows(windows).get(boardWindowId ?? ''), 'image-generation')
  if (boardWindowId && !(board && isStoryboardGuideBoard(board))) return { refusal: 'invalidNode' }
  const binding = board && readGuideBoardBinding(board.data)
  if (binding && (binding.scriptWindowId !== scriptWindowId || findScriptShot(script, binding.shotId, binding.shotIndex) !== shot))
    return { refusal: 'sourceLocked' }
  const [existing] = findScriptGuideBoardWindowsForShot(windows, scriptWindowId, script, shot)
  if (existing && existing !== board) return { refusal: 'alreadyExists', boardWindowId: existing.id }
  if (board && isGenerationRunning(board.data)) return { refusal: 'alreadyGenerating' }

  const videos = windows
    .flatMap((window) => asNode(window, 'video-generation') ?? [])
    .filter(({ data }) => data.sourceScriptWindowId === scriptWindowId && !data.sourceScriptShotMissing)
    .filter(({ data }) => findScriptShot(script, data.sourceScriptShotId, data.sourceScriptShotIndex) === shot)
  const video = videos.find(({ id }) => id === (sourceVideoWindowId ?? board?.data.storyboardGuideSourceVideoWindowId))
  if (sourceVideoWindowId && !video) return { refusal: 'sourceMissing' }
  return { scriptNode, script, shot, board, video, videos: video ? [video] : videos, standsAtVideo: Boolean(sourceVideoWindowId) }
}
