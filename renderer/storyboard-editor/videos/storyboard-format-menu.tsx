import { VIDEO_ASPECT_RATIOS } from '#schema/generation/media-aspect-ratios'
import { VIDEO_ASPECT_RATIO_IDS } from '#schema/production/shots/shot-generation-contract'
import { isOneOf } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { AspectRatioSelector } from '../../generation-controls'
import { chooseFormatOfScript, readFormatOfScript } from '../../script-workflows/videos/storyboard-format'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'

/** The format of all clips of a storyboard, chosen before the first is paid for. */
export function StoryboardFormatMenu({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const format = useEditorState(() => readFormatOfScript(editor, windowId))
  return (
    <AspectRatioSelector
      label={t('canvas.aspectRatios.label')}
      value={format}
      options={VIDEO_ASPECT_RATIOS}
      onValueChange={(id) => isOneOf(VIDEO_ASPECT_RATIO_IDS, id) && chooseFormatOfScript(editor, windowId, id)}
    />
  )
}
