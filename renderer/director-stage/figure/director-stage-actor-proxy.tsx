/*
 * Shows one actor as a mannequin, suspending until the shared model has loaded. A new preset, pose
 * or palette prepares another figure, while a new time only moves the present one.
 */
import { useThree } from '@react-three/fiber'
import { use, useEffect, useLayoutEffect, useMemo } from 'react'
import { directorStagePaletteColor } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import { mannequinProfile } from './body-profile'
import { loadMannequinModel } from './mannequin-model'
import { prepareMannequin } from './prepare-mannequin'

export function DirectorStageActorProxy({ object, animationTime }: { object: DirectorStageObject; animationTime: number }) {
  const { actorPreset, palette, pose } = object
  const invalidate = useThree((state) => state.invalidate)
  const source = use(loadMannequinModel())
  const mannequin = useMemo(() => {
    // Thrown while rendering, so that an error boundary above can catch it.
    if (source instanceof Error) throw source
    return prepareMannequin(source, mannequinProfile(actorPreset), pose, directorStagePaletteColor(palette))
  }, [source, actorPreset, palette, pose])
  // As the effect's cleanup, this frees a figure once it is replaced or unmounted.
  useEffect(() => mannequin.dispose, [mannequin])
  // Runs before the browser paints; invalidate requests the frame that an on-demand loop would not
  // draw by itself.
  useLayoutEffect(() => {
    mannequin.showAt?.(animationTime)
    invalidate()
  }, [mannequin, animationTime, invalidate])
  return <primitive object={mannequin.model} />
}
