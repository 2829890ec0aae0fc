/*
 * Puts the 3D viewport on screen, posed at the playhead, and layers the camera frame, path
 * drawing, toolbar and capture error over it. The stage data and the playhead go in through
 * PosedViewport, and selections, transforms and camera views come back from it as calls on the
 * session. The viewport also delivers its handle, which the workspace state keeps for the header
 * and the outline to wait on. While the viewport loads or after it fails, a placeholder takes its
 * place and the floating controls remain.
 */
import { CircleAlert, Move3d, X } from 'lucide-react'
import { Suspense, useMemo } from 'react'
import type { DirectorStageCamera } from '#schema/production/director-stage/director-stage'
import { evaluateDirectorStageDataAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { directorStageAspectRatioValue } from '#schema/production/director-stage/director-stage-output'
import { Button } from '../../foundation/controls'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { DirectorStageRenderBoundary } from '../viewport/director-stage-render-boundary'
import { LazyDirectorStageViewport } from '../viewport/lazy-director-stage-viewport'
import { PathDrawing, useDisplayedPath } from './path-drawing'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'
import { StageToolbar } from './stage-toolbar'
import { usePlayback } from './use-playback'

/** The 3D view with what floats over it. */
export function StageView() {
  const { t } = useI18n()
  const { set } = useStageSession()
  const { cameras, activeCameraId } = useStageData()
  const captureError = useWorkspaceState((state) => state.captureError)
  // Without an active camera there is no picture to frame, so the frame is left out.
  const camera = cameras.find(({ id }) => id === activeCameraId)
  // Called for its effect alone; nothing is returned into the markup.
  usePlayback()
  // The container size declared on this element is what the frame's cqw and cqh units measure, and
  // its hidden overflow cuts off the frame's wide shadow. Path drawing, toolbar and error lie
  // outside the render boundary, so a failing viewport does not take them down.
  return (
    <div
      role="region"
      aria-label={t('directorStage.workspace.view')}
      className="relative isolate overflow-hidden bg-well @container-[size]"
    >
      <DirectorStageRenderBoundary scope="workspace" fallback={(reset) => <ViewportFailure onRetry={reset} />}>
        <Suspense fallback={<ViewportLoading label={t('directorStage.workspace.loading')} />}>
          <PosedViewport />
          {camera && <CameraFrame camera={camera} />}
        </Suspense>
      </DirectorStageRenderBoundary>
      <PathDrawing />
      <StageToolbar />
      {captureError && (
        <div
          role="alert"
          className="absolute top-14 left-1/2 flex w-max max-w-[90%] -translate-x-1/2 items-center gap-2 rounded-lg bg-card2 py-1 pr-1 pl-3 text-fg-danger shadow-float"
        >
          <CircleAlert size={16} className="flex-none" />
          {t('directorStage.capture.failed')}
          <ToolButton icon={X} label={t('common.actions.close')} onClick={() => set({ captureError: false })} />
        </div>
      )}
    </div>
  )
}

/**
 * The playhead is read here and not in StageView, which keeps the frequent changes during playback
 * close to the one component that needs them.
 */
function PosedViewport() {
  const session = useStageSession()
  const data = useStageData()
  const timelineTime = useWorkspaceState((state) => state.timelineTime)
  const selected = useWorkspaceState((state) => state.selected)
  const transformMode = useWorkspaceState((state) => state.transformMode)
  // Evaluating again is needed when the stage or the time changes. A new selection or transform
  // mode reuses the same posed data, so the viewport receives an identical object.
  const posed = useMemo(() => evaluateDirectorStageDataAtTime(data, timelineTime), [data, timelineTime])
  // Only an object's id is passed as the selection; a selected camera counts as none for the
  // viewport.
  return (
    <LazyDirectorStageViewport
      {...{ timelineTime, transformMode }}
      data={posed}
      motionPathPoints={useDisplayedPath()}
      selectedObjectId={selected?.kind === 'object' ? selected.id : undefined}
      onSelectObject={session.selectObject}
      onTransformCommit={(id, transform) => session.updateObject(id, { transform })}
      onCameraViewCommit={(id, view) => {
        // The wheel zooms without a press.
        session.beginUndoStep()
        // Without a step of its own, the zoom would join the previous gesture and be undone along
        // with it.
        session.updateCamera(id, view)
      }}
      onHandleReady={(viewport) => session.set({ viewport })}
    />
  )
}

/** Dims what lies outside the active camera's picture. */
function CameraFrame({ camera }: { camera: DirectorStageCamera }) {
  // Width divided by height, so 16:9 gives about 1.78.
  const ratio = directorStageAspectRatioValue(camera.aspectRatioId)
  // Fits the largest frame of that ratio into the view. In a view of 1600 by 1200, 16:9 has the
  // width min(1600, 2133) = 1600 and the height min(1200, 900) = 900. The dimming is the shadow
  // spread around the frame, and pointer events pass through to the viewport below.
  return (
    <div
      className="pointer-events-none absolute inset-0 m-auto border border-border-hover shadow-[0_0_0_100vmax_var(--scrim)]"
      style={{ width: `min(100cqw, ${100 * ratio}cqh)`, height: `min(100cqh, ${100 / ratio}cqw)` }}
    />
  )
}

/**
 * Announced politely as a status, unlike the failure below, which is an alert.
 */
function ViewportLoading({ label }: { label: string }) {
  return (
    <div role="status" className="flex size-full flex-col items-center justify-center gap-3 text-fg-muted">
      <Move3d size={32} className="motion-safe:animate-pulse" />
      {label}
    </div>
  )
}

/**
 * Retrying calls the boundary's reset, which is handed in as onRetry.
 */
function ViewportFailure({ onRetry }: { onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <div role="alert" className="flex size-full flex-col items-center justify-center gap-2 p-8 text-center">
      <Move3d size={32} className="text-fg-muted" />
      <p className="text-base font-semibold">{t('directorStage.errors.viewportTitle')}</p>
      <p className="max-w-sm text-fg-secondary">{t('directorStage.errors.viewportDescription')}</p>
      <Button variant="secondary" className="mt-2" onClick={onRetry}>
        {t('directorStage.errors.retry')}
      </Button>
    </div>
  )
}
