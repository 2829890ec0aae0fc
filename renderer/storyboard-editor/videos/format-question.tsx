import type { ReactNode } from 'react'
import { VIDEO_ASPECT_RATIOS } from '#schema/generation/media-aspect-ratios'
import { VIDEO_ASPECT_RATIO_IDS } from '#schema/production/shots/shot-generation-contract'
import { isOneOf } from '#schema/record-reading'
import { Popover, PopoverAnchor } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { AspectRatioPopoverContent } from '../../generation-controls'
import { chooseFormatOfScript } from '../../script-workflows/videos/storyboard-format'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { scriptDialog } from '../script-dialog-state'

interface FormatQuestionProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /** The open storyboard has the format now. */
  onAnswer: () => void
  /** What was pressed. */
  children: ReactNode
}

/** Asked by the first order of all, with nothing chosen beforehand. */
export function FormatQuestion({ onAnswer, children, ...state }: FormatQuestionProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  function answer(id: string) {
    const storyboard = scriptDialog.get(editor)
    if (!storyboard || !isOneOf(VIDEO_ASPECT_RATIO_IDS, id)) return
    state.onOpenChange(false)
    chooseFormatOfScript(editor, storyboard.windowId, id)
    onAnswer()
  }
  return (
    <Popover {...state}>
      <PopoverAnchor>{children}</PopoverAnchor>
      <AspectRatioPopoverContent
        label={t('canvas.aspectRatios.label')}
        value={undefined}
        defaultValue=""
        options={VIDEO_ASPECT_RATIOS}
        onValueChange={answer}
      />
    </Popover>
  )
}
