/*
 * Draws one actor of the stage inside its own error boundary. While the figure is loading nothing
 * stands in its place; when it fails, a plain capsule does, with a notice that floats above it and
 * offers another try. The notice goes through `SceneAnchor`, so it becomes a page element and not
 * a part of the scene.
 */
import { Suspense } from 'react'
import { directorStagePaletteColor } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { DirectorStageActorProxy } from '../figure/director-stage-actor-proxy'
import { clearDirectorStageActorModelCache } from '../figure/mannequin-model'
import { DirectorStageRenderBoundary } from './director-stage-render-boundary'
import { SceneAnchor } from './scene-overlays'

/**
 * Ten above the range of the object labels: at 25 metres a notice gets 35 and a label 25, so the
 * notice covers the label of its own actor.
 */
const Z_RANGE = [60, 10] as const

/** An actor that can't be drawn leaves the rest of the stage as it is. */
export function StageActor({ object, animationTime }: { object: DirectorStageObject; animationTime: number }) {
  const fallback = (reset: () => void) => (
    <ActorLoadFailureProxy
      object={object}
      onRetry={() => {
        // Before the reset, so that the next attempt doesn't start from what the failed one left
        // in the cache.
        clearDirectorStageActorModelCache()
        reset()
      }}
    />
  )
  // The reset key names what the figure is made from; moving the actor or advancing the time
  // leaves it unchanged.
  return (
    <DirectorStageRenderBoundary
      scope={`actor ${object.id}`}
      resetKey={`${object.actorPreset}:${object.palette}:${object.pose}`}
      fallback={fallback}
    >
      <Suspense>
        <DirectorStageActorProxy object={object} animationTime={animationTime} />
      </Suspense>
    </DirectorStageRenderBoundary>
  )
}

/**
 * The capsule is 0.96 + 2 × 0.32 = 1.6 high, so its centre at 0.8 stands it on the floor, and the
 * notice hangs 0.25 above its top.
 */
function ActorLoadFailureProxy({ object, onRetry }: { object: DirectorStageObject; onRetry: () => void }) {
  return (
    <>
      <mesh position-y={0.8} castShadow receiveShadow>
        <capsuleGeometry args={[0.32, 0.96, 6, 12]} />
        <meshStandardMaterial color={directorStagePaletteColor(object.palette)} roughness={0.86} />
      </mesh>
      <SceneAnchor height={1.85} zRange={Z_RANGE}>
        <FailureNotice onRetry={onRetry} />
      </SceneAnchor>
    </>
  )
}

/**
 * The overlay layer ignores the pointer, so the notice has to take it back for its button to work.
 */
function FailureNotice({ onRetry }: { onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <div className="pointer-events-auto flex items-center gap-2 rounded-md bg-card2 p-1 pl-2 text-xs text-fg-danger">
      {t('directorStage.errors.actorModel')}
      <Button variant="secondary" size="sm" onClick={onRetry}>
        {t('directorStage.errors.retry')}
      </Button>
    </div>
  )
}
