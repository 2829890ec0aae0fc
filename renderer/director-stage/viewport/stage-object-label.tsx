/*
 * Puts a name, and for actors a preset, above an object of the stage. The height comes from small
 * tables with a fallback, and `SceneAnchor` hands the label over to the page's overlay layer,
 * which renders it there.
 */
import { memo } from 'react'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import type { DirectorStageActorPreset, DirectorStagePrimitivePreset } from '#schema/production/director-stage/director-stage-presets'
import { useI18n } from '../../foundation/texts/i18n'
import { SceneAnchor } from './scene-overlays'

const Z_RANGE = [50, 0] as const
const ACTOR_HEIGHTS: Partial<Record<DirectorStageActorPreset, number>> = {
  boy: 1.55,
  girl: 1.55,
  chibi: 1.35,
  teen: 1.85,
  tall: 2.25,
  short: 1.75,
}
const PRIMITIVE_HEIGHTS: Partial<Record<DirectorStagePrimitivePreset, number>> = { wall: 2.8, table: 1.25, chair: 1.45, platform: 0.7 }

/**
 * The tables hold just the exceptions: an actor without a preset counts as `adult_male`, isn't
 * listed and gets 2.05, while a wall of 2.5 gets 2.8.
 */
export function stageObjectLabelHeight({ kind, actorPreset = 'adult_male', primitivePreset = 'cube' }: DirectorStageObject): number {
  return kind === 'actor' ? (ACTOR_HEIGHTS[actorPreset] ?? 2.05) : (PRIMITIVE_HEIGHTS[primitivePreset] ?? 1.35)
}

interface LabelProps {
  text: string
  actorPreset: DirectorStageActorPreset | undefined
}

/**
 * `SceneAnchor` registers its overlay anew when its children change, so the memo keeps unchanged
 * labels from doing that whenever the stage renders.
 */
export const StageObjectLabel = memo(function StageObjectLabel({ height, ...label }: LabelProps & { height: number }) {
  return (
    <SceneAnchor height={height} zRange={Z_RANGE}>
      <Label {...label} />
    </SceneAnchor>
  )
})

function Label({ text, actorPreset }: LabelProps) {
  const { t } = useI18n()
  return (
    <div className="rounded-sm bg-fill-overlay px-2 py-0.5 text-center leading-tight text-fg-on-media">
      <p className="max-w-48 truncate text-xs font-semibold">{text}</p>
      {actorPreset && <p className="text-3xs text-fg-secondary">{t(`directorStage.actorPresets.${actorPreset}`)}</p>}
    </div>
  )
}
