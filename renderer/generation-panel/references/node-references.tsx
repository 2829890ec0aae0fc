/*
 * Connects the reference strip of an image or video node to the editor: removing, reordering,
 * mentioning, pinning, uploading and choosing from the world. Removal touches both the prompt and
 * the reference, so it flushes pending typing around the change to compare stored prompts. The
 * counts of existing items and the model's allowance together decide how much can still be
 * uploaded. Storyboard guide boards keep the strip but can neither insert mentions nor add
 * references here.
 */
import { AtSign } from 'lucide-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { Button, ReferenceUploadButton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ControlTooltip } from '../../generation-controls'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { worldAssetChoiceActions } from '../../workbench/node-actions/world-asset-choice'
import { findNode } from '../latest-node'
import { promptEdits } from '../prompt/prompt-edits'
import type { NodePrompt } from '../prompt/use-node-prompt'
import { NodeReferenceStrip } from './node-reference-strip'
import { removeReference, togglePin, uploadManualReferenceMedia } from './reference-edits'
import { countFreeSlots, countReferenceItems, type ReferenceAllowance } from './reference-limits'
import { moveReference, type StripItem } from './strip-items'

interface NodeReferencesProps {
  node: CanvasWindow
  prompt: NodePrompt
  items: readonly StripItem[]
  /** Undefined while the cloud has no model for the node. */
  allowance: ReferenceAllowance | undefined
  speakingCharacterIds?: readonly string[]
}

/** The strip of an image or video node, with the ways to add to it. */
export function NodeReferences(props: NodeReferencesProps) {
  const { node, prompt, items } = props
  const editor = useCanvasEditor()
  const isBoard = isStoryboardGuideBoard(node)
  // On a board, clearing the mention id withdraws the insert action and the pressed state of the
  // chip. Removal then falls back to the connection id.
  return (
    <NodeReferenceStrip
      references={isBoard ? items.map((item) => ({ ...item, mentionId: undefined })) : items}
      disabled={isGenerationRunning(node.data)}
      onRemoveReference={(item) => {
        // Flushing comes first, since the stored prompt can lag behind the field by the typing
        // pause. The node is looked up again because the one from the props may be outdated by
        // then.
        const readPrompt = () => {
          promptEdits(editor).flush()
          return findNode(editor, node.id)?.data.prompt
        }
        // This has to be read before the mentions are removed. Otherwise typing that was still
        // pending would look like a change made by the removal.
        const before = readPrompt()
        prompt.fieldRef.current?.removeMentions(item.mentionId ?? item.connectionId, item.nodeId)
        // The second read flushes the text without the mentions, and the comparison tells
        // removeReference whether the prompt changed. If the field isn't mounted, nothing is
        // removed from the text and the result is false.
        removeReference(editor, node.id, item, readPrompt() !== before)
      }}
      onReorderReference={(draggedId, targetId) => {
        const ids = items.map(({ connectionId }) => connectionId)
        const referenceInputOrder = moveReference(ids, draggedId, targetId)
        // Without a new order there is nothing to store, so no update is made.
        if (referenceInputOrder) editor.updateWindowData(node.id, { referenceInputOrder })
      }}
      onInsertMention={({ mentionId }) => {
        const option = prompt.options.find(({ id }) => id === mentionId)
        // The option may no longer be on offer, and the field may not be mounted; in either case
        // nothing is inserted.
        if (option) prompt.fieldRef.current?.insertMention(option)
      }}
      onTogglePin={(item) => togglePin(editor, node.id, item)}
      trailingControls={!isBoard && <AddReferenceButtons {...props} />}
    />
  )
}

function AddReferenceButtons({ node, items, allowance, speakingCharacterIds = [] }: NodeReferencesProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const openWorld = worldAssetChoiceActions(editor).chooseReferences
  const isRunning = isGenerationRunning(node.data)
  const existingCounts = countReferenceItems(items)
  // Without an allowance there are no free slots, which also disables the upload button.
  const count = allowance ? countFreeSlots(existingCounts, allowance) : 0
  const action = t(node.type === 'video-generation' ? 'canvas.references.uploadMedia' : 'canvas.references.uploadImage')

  function explainUpload() {
    // The order matters: a running generation is named first, then a missing model. Both must come
    // before the count, because a missing allowance also gives 0 and would otherwise be explained
    // as a lack of room.
    if (isRunning) return t('canvas.prompt.disabled.generating')
    if (!allowance) return t('canvas.modelSelector.unavailable')
    return count === 0 ? t('canvas.references.batchNoRoom') : interpolateMessage(t('canvas.references.batchRemaining'), { action, count })
  }

  return (
    <>
      <ControlTooltip side="top" className="flex-none" content={explainUpload()}>
        <ReferenceUploadButton
          label={action}
          disabled={isRunning || count === 0}
          onClick={() => allowance && void uploadManualReferenceMedia(editor, node, existingCounts, allowance)}
        />
      </ControlTooltip>
      {allowance && (
        <ControlTooltip side="top" className="flex-none" content={t('canvas.references.openWorldDescription')}>
          <Button
            type="button"
            variant="outline"
            size="icon"
            className="reference-upload-button size-10"
            aria-label={t('canvas.references.openWorld')}
            disabled={isRunning}
            onClick={() => {
              const { modelLabel, limits } = allowance
              // The dialog gets the counts along with the limits. Unlike uploading, it can still
              // be opened when no slot is free; only a running generation disables the button.
              openWorld({ targetWindowId: node.id, modelLabel, existingCounts, limits, speakingCharacterIds })
            }}
          >
            <AtSign size={16} />
          </Button>
        </ControlTooltip>
      )}
    </>
  )
}
