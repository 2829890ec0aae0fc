import { PanelsTopLeft } from 'lucide-react'
import { useState } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import { resolveStoryboardGuideBoardVideoSource } from '#interface-rules/guide-boards/board-source'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { NodeBarButton } from '../../generation-controls'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { buysGuideForFinishedClip, generateGuideBoard, hasGuideBoard } from './guide-board-actions'

/** Above a video that was made from a shot. */
export function GuideBoardBarButton({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [isAsking, setAsking] = useState(false)
  const source = useEditorState(({ document }) => {
    const data = asNode(indexWindows(document.windows).get(windowId), 'video-generation')?.data
    return data && !data.sourceScriptShotMissing ? resolveStoryboardGuideBoardVideoSource(data) : null
  })
  const hasGuide = useEditorState(({ document }) => source !== null && hasGuideBoard(document, source))
  if (!source) return null
  const request = { ...source, sourceVideoWindowId: windowId }
  const generate = () => {
    setAsking(false)
    generateGuideBoard(editor, request)
  }
  return (
    <>
      <NodeBarButton
        icon={<PanelsTopLeft />}
        label={t(hasGuide ? 'canvas.modules.storyboardGuideBoard.title' : 'canvas.scriptDialog.guideBoard.create')}
        tooltip={hasGuide ? undefined : t('canvas.scriptDialog.guideBoard.createHint')}
        onClick={() => (buysGuideForFinishedClip(editor, request) ? setAsking(true) : generate())}
      />
      <Confirmation
        open={isAsking}
        title={t('canvas.scriptDialog.guideBoard.finishedClip.title')}
        description={t('canvas.scriptDialog.guideBoard.finishedClip.description')}
        action={t('canvas.scriptDialog.guideBoard.create')}
        variant="default"
        busy={false}
        onConfirm={generate}
        onClose={() => setAsking(false)}
      />
    </>
  )
}
