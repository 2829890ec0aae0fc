/*
 * Provides what a guide board needs beyond a plain image node: the shot it is drawn from, a
 * function that starts the drawing, and an optional written instruction. The hook derives the
 * possible sources from the canvas windows and matches them with the selection stored on the node.
 * The two rows edit that stored data through the editor and keep no state of their own, so a new
 * selection or instruction comes back through the node's data on the next render. Both rows are
 * disabled while a generation runs.
 */
import { useMemo } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { buildCanvasGuideBoardSources, type GuideBoardShotCache, type GuideBoardSource } from '#interface-rules/canvas/guide-board-sources'
import type { CanvasNode, ImageGenerationData } from '#schema/canvas/node-data'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { Textarea } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { guideBoardGenerationSlot } from '../../workbench/features/script-generation-slots'
import { StoryboardGuideBoardSourceControl } from '../controls'
import { resolveGuideBoardSource } from '../controls/guide-board-source'

/**
 * The type covers image nodes in general. Whether one is a guide board is decided at run time by
 * isStoryboardGuideBoard.
 */
type Board = CanvasNode<'image-generation'>

/**
 * Counted in UTF-16 units, as maxLength does. The browser applies it to what the user types or
 * pastes; a longer value that is already stored is still shown whole.
 */
const MAX_INSTRUCTION_LENGTH = 320
/**
 * Lives at module level so that it outlasts a panel that closes and is shared by the panels that
 * open later. Being a WeakMap, it doesn't keep its keys alive: entries can be collected once
 * nothing else holds the key.
 */
const shotCache: GuideBoardShotCache = new WeakMap()

/** `generate` is there once the board has a shot to be drawn from. */
export function useGuideBoardRun(node: Board, windows: readonly CanvasWindow[]) {
  // The hook may be called for a plain image node too, as the image panel does. Such a node gets
  // an empty list of sources and no generate.
  const editor = useCanvasEditor()
  // Left undefined for a node that isn't a guide board, which switches off the rest of the hook
  // without skipping a hook call.
  const generation = isStoryboardGuideBoard(node) ? guideBoardGenerationSlot.of(editor) : undefined
  // Has to stay above the early return, since React needs the same hooks in the same order on each
  // render. The list is rebuilt when the windows array or the generation object changes, not on
  // each keystroke elsewhere in the panel.
  const sources = useMemo(
    () => (generation ? buildCanvasGuideBoardSources(windows, shotCache, generation.signSource) : []),
    [generation, windows],
  )
  // Reads the node's current data against the fresh sources, so a change of selection counts at
  // once, without rebuilding the list.
  const { script, shot } = resolveGuideBoardSource(node.data, sources)
  // The sources are returned even when nothing can be drawn, because the source row needs them to
  // let the user pick a shot.
  if (!generation || !script || !shot) return { sources, generate: undefined }
  // Carries ids and the position of the shot rather than the shot itself. The values are those of
  // this render, so the run uses the shot that was showing when the button was drawn.
  const source = { scriptWindowId: script.scriptWindowId, shotId: shot.id, shotIndex: shot.index }
  return { sources, generate: () => generation.generateCanvasGuideBoard(node.id, source) }
}

/**
 * Saves the selection as a whole under storyboardGuideSelection. The hook above reads the same
 * node data, so picking a shot here is what makes its generate appear.
 */
export function GuideBoardSourceRow({ node: { id, data }, sources }: { node: Board; sources: readonly GuideBoardSource[] }) {
  const editor = useCanvasEditor()
  return (
    <StoryboardGuideBoardSourceControl
      {...{ data, sources }}
      disabled={isGenerationRunning(data)}
      onSelectionChange={(storyboardGuideSelection) =>
        editor.updateWindowData(id, { storyboardGuideSelection } satisfies ImageGenerationData)
      }
    />
  )
}

/**
 * An absent instruction is shown as an empty string to keep the textarea controlled from the first
 * render; with undefined, React would treat it as uncontrolled and warn on the first keystroke.
 * Each change is written straight to the node.
 */
export function GuideBoardInstruction({ node: { id, data } }: { node: Board }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  return (
    // The field is one of the panel's own rows, and gives way as a prompt does.
    <label className="contents">
      <span className="flex-none text-xs">
        {t('canvas.guideBoardNode.instructionLabel')}{' '}
        <span className="text-fg-muted">{t('canvas.guideBoardNode.instructionOptional')}</span>
      </span>
      <Textarea
        className="node-panel-prompt field-sizing-content"
        maxLength={MAX_INSTRUCTION_LENGTH}
        value={data.storyboardGuideUserInstruction ?? ''}
        placeholder={t('canvas.guideBoardNode.instructionPlaceholder')}
        disabled={isGenerationRunning(data)}
        onChange={({ target }) =>
          editor.updateWindowData(id, { storyboardGuideUserInstruction: target.value } satisfies ImageGenerationData)
        }
      />
    </label>
  )
}
