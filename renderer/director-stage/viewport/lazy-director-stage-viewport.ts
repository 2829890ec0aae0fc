import { lazy } from 'react'

/** The 3D engine is loaded with the first stage that is shown. */
export const LazyDirectorStageViewport = lazy(async () => ({ default: (await import('./director-stage-viewport')).DirectorStageViewport }))
