import type { SnapGuide } from '#canvas/index'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import { useI18n } from '../../foundation/texts/i18n'
import { isSmartLayoutPending } from '../editing/smart-layout-actions'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { areAllNodesOutsideViewport } from '../editor/editor-selectors'
import { useDisplayedViewport } from '../viewport/use-displayed-viewport'
import { CanvasMarquee } from './canvas-marquee'
import { CanvasSmartLayoutDecisionBar } from './canvas-smart-layout-decision-bar'
import { CanvasSnapGuides } from './canvas-snap-guides'
import { CanvasViewportRecoveryPrompt } from './canvas-viewport-recovery-prompt'

/** What gestures and layouts show over the canvas. */
export function CanvasOverlays() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const marquee = useEditorState((state) => state.marqueeSelection)
  const snapGuides = useEditorState((state) => state.snapGuides)
  const wheelSurfaceId = useEditorState((state) => `canvas-workbench:${state.project.id}`)
  const isLost = useEditorState(areAllNodesOutsideViewport)
  const isLayoutPending = useEditorState(isSmartLayoutPending)
  return (
    <>
      {snapGuides.length > 0 && <SnapGuides guides={snapGuides} />}
      {marquee && (
        <>
          {/* Nodes would answer the pointer that passes over them. */}
          <div className="absolute inset-0" {...{ [WHEEL_SURFACE]: wheelSurfaceId }} />
          <CanvasMarquee selection={marquee} />
        </>
      )}
      {isLost && (
        <CanvasViewportRecoveryPrompt
          message={t('canvas.viewportRecovery.message')}
          actionLabel={t('canvas.viewportRecovery.action')}
          onRecover={editor.fitCanvasToContent}
        />
      )}
      <CanvasSmartLayoutDecisionBar open={isLayoutPending} onKeep={editor.keepSmartLayout} onDiscard={editor.discardSmartLayout} />
    </>
  )
}

function SnapGuides({ guides }: { guides: readonly SnapGuide[] }) {
  return <CanvasSnapGuides guides={guides} viewport={useDisplayedViewport()} />
}
