import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { type DirectorStageData, normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { createDirectorStageCamera, createDirectorStageObject } from '#schema/production/director-stage/director-stage-editing'
import { createTestEditor } from '../workbench/editor/test-editor'

export const ACTOR = { ...createDirectorStageObject('actor', 'adult_male', 0, 'Ro'), id: 'actor' }
export const CAMERA = { ...createDirectorStageCamera({ position: [0, 1, 6], target: [0, 1, 0], fov: 45 }, 'Cam 1/A'), id: 'camera' }

/** For tests: one actor and one camera. */
export const createTestStage = (fields: Partial<DirectorStageData> = {}): DirectorStageData =>
  normalizeDirectorStageData({
    objects: [ACTOR],
    cameras: [CAMERA],
    ...fields,
  })

/** For tests: a canvas whose node "stage" holds that stage. */
export function createStageEditor(stage = createTestStage()) {
  return createTestEditor({ windows: [createSampleWindow({ id: 'stage', type: 'director-stage', x: 100, y: 200, data: { ...stage } })] })
}
