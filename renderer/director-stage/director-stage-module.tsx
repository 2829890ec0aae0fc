/*
 * Shows a stage node on the canvas as a card with a preview that takes no input. The node's data
 * is deferred, normalized and evaluated, and the resulting stage feeds both the card and the
 * preview. The preview slot decides whether the viewport is mounted at all.
 */
import { Suspense, useDeferredValue, useMemo } from 'react'
import { normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { evaluateDirectorStageDataAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { DirectorStageCard, DirectorStagePreviewFallback } from '../nodes/cards/director-stage-card'
import type { NodeModuleProps } from '../workbench/node-types/module-definition'
import { useDirectorStagePreviewSlot } from './use-director-stage-preview-slot'
import { DirectorStageRenderBoundary } from './viewport/director-stage-render-boundary'
import { LazyDirectorStageViewport } from './viewport/lazy-director-stage-viewport'

export function DirectorStageModule({ windowId, data, actions: { openDirectorStage }, state }: NodeModuleProps) {
  // The card lies behind the workspace, whose edits must not wait for it.
  const stored = useDeferredValue(data)
  // Second 0 makes the card show the start of the timeline.
  const stage = useMemo(() => evaluateDirectorStageDataAtTime(normalizeDirectorStageData(stored), 0), [stored])
  const previewActive = useDirectorStagePreviewSlot(windowId, state.mediaActive)
  // Depends on the stage alone: a render for another reason hands React the same element, which
  // lets it skip the viewport below.
  const preview = useMemo(
    () => (
      <DirectorStageRenderBoundary
        scope={`canvas preview ${stage.schemaVersion}`}
        resetKey={stage.schemaVersion}
        fallback={() => <DirectorStagePreviewFallback />}
      >
        <Suspense fallback={<DirectorStagePreviewFallback />}>
          <LazyDirectorStageViewport data={stage} interactive={false} quality="preview" showLabels={false} />
        </Suspense>
      </DirectorStageRenderBoundary>
    ),
    [stage],
  )
  // Without a slot the element exists but is not mounted, and without the action the card gets no
  // handler.
  return (
    <DirectorStageCard
      data={stage}
      preview={previewActive ? preview : undefined}
      onAction={openDirectorStage && (() => openDirectorStage(windowId))}
    />
  )
}
