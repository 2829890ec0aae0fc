/*
 * Edits one camera of the stage: its name, frame, lens, placement and motion presets. The
 * component holds no draft of the camera. A field sends a patch with only the property it changed,
 * and the new value appears once the owner passes the updated camera back in. Angles are stored in
 * radians, while the roll field works in whole degrees.
 */
import { Video } from 'lucide-react'
import type { ReactNode } from 'react'
import type { DirectorStageCamera } from '#schema/production/director-stage/director-stage'
import {
  DIRECTOR_STAGE_CAMERA_MOTION_PRESETS,
  type DirectorStageCameraMotionPreset,
} from '#schema/production/director-stage/director-stage-motion'
import { DIRECTOR_STAGE_ASPECT_RATIOS } from '#schema/production/director-stage/director-stage-presets'
import { clamp } from '#schema/record-reading'
import { Button } from '../../foundation/controls'
import { NumberField } from '../../foundation/controls/number-field'
import { useI18n } from '../../foundation/texts/i18n'
import { ChoiceField, NameField, SliderField, toDegrees, toRadians, VectorEditor } from './inspector-fields'
import { InspectorActionRow, type InspectorActions, InspectorBody, InspectorGroup, InspectorHeading } from './inspector-parts'

interface CameraInspectorProps extends InspectorActions {
  camera: DirectorStageCamera
  /**
   * Ready-made content that is placed below the motion presets, inside the scrolling body. The
   * inspector needs to know nothing about captures this way.
   */
  captures: ReactNode
  /**
   * Takes only the changed properties, for example { fov: 40 }, so the owner has to merge them
   * into the camera.
   */
  onUpdate: (patch: Partial<DirectorStageCamera>) => void
  /**
   * Receives the name of the preset and no camera values. What the preset does to the camera is up
   * to the owner.
   */
  onApplyMotionPreset: (preset: DirectorStageCameraMotionPreset) => void
}

/**
 * Roll is rounded for display only: 0.5 radians is 28.65 degrees and shows as 29, but the stored
 * 0.5 stays until the field reports a change. Entered degrees are clamped before the conversion,
 * so 200 becomes 180 and is stored as about 3.14. The remaining props are the duplicate and delete
 * handlers, which pass unchanged to the action row. No reset is among them, so that row shows two
 * buttons.
 */
export function CameraInspector({ camera, captures, onUpdate, onApplyMotionPreset, ...actions }: CameraInspectorProps) {
  const { t } = useI18n()
  return (
    <>
      <InspectorHeading icon={Video} title={camera.name} />
      <InspectorBody>
        <InspectorGroup icon={Video} label={t('directorStage.cameras.properties')}>
          <NameField name={camera.name} onChange={(name) => onUpdate({ name })} />
          <ChoiceField
            label={t('directorStage.cameras.aspectRatio')}
            value={camera.aspectRatioId}
            choices={DIRECTOR_STAGE_ASPECT_RATIOS.map(({ id }) => id)}
            nameOf={(id) => id}
            onChange={(aspectRatioId) => onUpdate({ aspectRatioId })}
          />
          <SliderField
            label={t('directorStage.cameras.fov')}
            value={camera.fov}
            min={15}
            max={120}
            step={1}
            onChange={(fov) => onUpdate({ fov })}
          />
          <VectorEditor
            label={t('directorStage.cameras.position')}
            value={camera.position}
            onChange={(position) => onUpdate({ position })}
          />
          <VectorEditor label={t('directorStage.cameras.lookAt')} value={camera.target} onChange={(target) => onUpdate({ target })} />
          <NumberField
            label={t('directorStage.cameras.roll')}
            value={Math.round(toDegrees(camera.roll))}
            min={-180}
            max={180}
            suffix="°"
            onChange={(degrees) => onUpdate({ roll: toRadians(clamp(degrees, -180, 180)) })}
          />
        </InspectorGroup>
        <InspectorGroup icon={Video} label={t('directorStage.cameraMotion.title')}>
          <div className="grid grid-cols-2 gap-2">
            {DIRECTOR_STAGE_CAMERA_MOTION_PRESETS.map((preset) => (
              <Button key={preset} variant="outline" onClick={() => onApplyMotionPreset(preset)}>
                {t(`directorStage.cameraMotion.${preset}`)}
              </Button>
            ))}
          </div>
        </InspectorGroup>
        {captures}
      </InspectorBody>
      <InspectorActionRow {...actions} />
    </>
  )
}
