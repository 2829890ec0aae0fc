/*
 * Connects guide boards to the canvas by filling two slots, one with the bar button and one with
 * an editor's means to generate a board and sign its source.
 */
import {
  createEarlierGuideBoardSourceSignature,
  createStoryboardGuideBoardSourceSignature,
} from '#interface-rules/guide-boards/board-source'
import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { guideBoardBarSlot } from '../../workbench/features/node-bar-slots'
import { guideBoardGenerationSlot } from '../../workbench/features/script-generation-slots'
import { generateGuideBoard } from './guide-board-actions'
import { GuideBoardBarButton } from './guide-board-bar-button'

/** Sheets of pencil panels that break a shot into its beats, for its video to follow. */
export const guideBoardFeature: CanvasFeature = {
  fills: [
    guideBoardBarSlot.fill(() => GuideBoardBarButton),
    guideBoardGenerationSlot.fill((editor) => ({
      // The board's window id comes after the shot's fields, so it wins over one among them.
      generateCanvasGuideBoard: (boardWindowId, shot) => generateGuideBoard(editor, { ...shot, boardWindowId }),
      // Gives both signatures of one source, so a caller can compare a stored signature with
      // either.
      signSource: (source) => ({
        sourceSignature: createStoryboardGuideBoardSourceSignature(source),
        earlierSourceSignature: createEarlierGuideBoardSourceSignature(source),
      }),
    })),
  ],
}
