/*
 * Lets the user draw a movement path on the ground, and shows its length for confirmation. The
 * session holds the path in two phases: while drawing, pointer events extend its stroke; once
 * pending, a plan is computed from that stroke and can be applied or cancelled. The plan is
 * derived anew from stroke, duration and target kind and is not stored. The hook for the displayed
 * path shares that plan, so the line on the stage and the figures in the bar agree.
 */
import { type PointerEvent, useMemo } from 'react'
import type { Vector3 } from '#schema/production/director-stage/director-stage'
import { createDirectorStageMotionPathPlan, smoothDirectorStageMotionPath } from '#schema/production/director-stage/director-stage-motion'
import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { keyframesOf } from '../timeline/keyframes'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'
import { FLOATING_BAR } from './stage-toolbar'

/**
 * Bounds the smoothed line, which is made anew for each point that is added to the stroke.
 */
const MOST_POINTS_WHILE_DRAWING = 96
const BAR = classNames(FLOATING_BAR, 'bottom-16 left-1/2 -translate-x-1/2 gap-2 pl-3')

/** Takes the pointer while a path is drawn, and then asks whether to use it. */
export function PathDrawing() {
  const { t } = useI18n()
  const { get, extendMotionPath, finishMotionPath, cancelMotionPath, confirmMotionPath } = useStageSession()
  // Selects a plain boolean, so that a growing stroke does not draw this component again with each
  // point.
  const isDrawing = useWorkspaceState((state) => state.path?.phase === 'drawing')
  const plan = usePendingPlan()
  const groundAt = ({ clientX, clientY }: PointerEvent) => get().viewport?.screenPointToGround(clientX, clientY)
  const isHeld = (event: PointerEvent) => event.currentTarget.hasPointerCapture(event.pointerId)

  if (isDrawing) {
    return (
      <div
        className="absolute inset-0 cursor-crosshair touch-none"
        onPointerDown={(event) => {
          // Only the main button starts a stroke, and only where the pointer meets the ground.
          const point = event.button === 0 && groundAt(event)
          if (!point) return
          // Capture keeps the events coming when the pointer leaves this layer. It is also the
          // mark of a running stroke: moves and releases without it are ignored, such as plain
          // hovering.
          event.currentTarget.setPointerCapture(event.pointerId)
          extendMotionPath(point)
        }}
        onPointerMove={(event) => isHeld(event) && extendMotionPath(groundAt(event))}
        onPointerUp={(event) => {
          if (!isHeld(event)) return
          // The point of release belongs to the stroke, so it has to be added before the phase
          // changes. Unlike the first point it may be undefined, which extendMotionPath has to
          // accept.
          extendMotionPath(groundAt(event))
          finishMotionPath()
        }}
        onPointerCancel={cancelMotionPath}
      >
        <p className={classNames(BAR, 'pointer-events-none py-2 pr-3')}>{t('directorStage.path.hint')}</p>
      </div>
    )
  }
  if (!plan) return null
  const figures = {
    length: plan.effectiveDistance.toFixed(1),
    drawn: plan.requestedDistance.toFixed(1),
    speed: plan.maximumMetersPerSecond,
  }
  return (
    <div className={BAR}>
      <p role="status" className={classNames('tabular-nums', plan.clipped && 'text-fg-warn')}>
        {interpolateMessage(t(plan.clipped ? 'directorStage.path.clipped' : 'directorStage.path.length'), figures)}
      </p>
      <Button variant="ghostSecondary" onClick={cancelMotionPath}>
        {t('common.actions.cancel')}
      </Button>
      <Button onClick={confirmMotionPath}>{t('directorStage.path.apply')}</Button>
    </div>
  )
}

/** The path that is being drawn, else the one that waits, else the one that the selected target's keyframes make. */
export function useDisplayedPath(): readonly Vector3[] {
  const { keyframes } = useStageData().timeline
  const path = useWorkspaceState((state) => state.path)
  const selected = useWorkspaceState((state) => state.selected)
  const plan = usePendingPlan()
  return useMemo(() => {
    if (path?.phase === 'drawing') return smoothDirectorStageMotionPath(path.stroke, MOST_POINTS_WHILE_DRAWING)
    // An object's keyframe holds its position inside the transform, a camera's holds it directly.
    return (
      plan?.points ??
      keyframesOf(keyframes, selected).map((keyframe) => (keyframe.kind === 'object' ? keyframe.transform : keyframe).position)
    )
  }, [path, plan, keyframes, selected])
}

/** Made from the stroke as drawn, so that a longer timeline gives back what a shorter one cut off. */
function usePendingPlan() {
  const { duration } = useStageData().timeline
  // Undefined while drawing, so no plan is computed until the stroke is finished.
  const stroke = useWorkspaceState(({ path }) => (path?.phase === 'pending' ? path.stroke : undefined))
  const kind = useWorkspaceState((state) => state.selected?.kind)
  return useMemo(() => stroke && kind && createDirectorStageMotionPathPlan(stroke, duration, kind), [stroke, duration, kind])
}
