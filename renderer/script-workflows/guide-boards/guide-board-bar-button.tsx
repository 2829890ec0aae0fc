import { PanelsTopLeft } from 'lucide-react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import { resolveStoryboardGuideBoardVideoSource } from '#interface-rules/guide-boards/board-source'
import { useI18n } from '../../foundation/texts/i18n'
import { NodeBarButton } from '../../generation-controls'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { generateGuideBoard } from './guide-board-actions'

/** Above a video that was made from a shot. */
export function GuideBoardBarButton({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const source = useEditorState(({ document }) => {
    const data = asNode(indexWindows(document.windows).get(windowId), 'video-generation')?.data
    return data && !data.sourceScriptShotMissing ? resolveStoryboardGuideBoardVideoSource(data) : null
  })
  if (!source) return null
  return (
    <NodeBarButton
      icon={<PanelsTopLeft />}
      label={t('canvas.scriptDialog.guideBoard.create')}
      tooltip={t('canvas.scriptDialog.guideBoard.createHint')}
      onClick={() => generateGuideBoard(editor, { ...source, sourceVideoWindowId: windowId })}
    />
  )
}
