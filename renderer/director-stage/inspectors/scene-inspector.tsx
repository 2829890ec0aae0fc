/*
 * Edits the settings of the stage as a whole: its scale and placement, background, display
 * switches, ground and panorama. It keeps no state: the controls read from the stage object and
 * send back a patch with one setting, which the owner merges. The panorama has its own component,
 * whose result is wrapped into the same kind of patch.
 */
import { Grid3x3, Map as MapIcon } from 'lucide-react'
import type { DirectorStageSettings } from '#schema/production/director-stage/director-stage'
import { useI18n } from '../../foundation/texts/i18n'
import { ChoiceField, SliderField, ToggleRow, VectorEditor } from './inspector-fields'
import { InspectorBody, InspectorGroup, InspectorHeading } from './inspector-parts'
import { PanoramaFields, type PanoramaOption } from './panorama-fields'

interface SceneInspectorProps {
  stage: DirectorStageSettings
  panoramaOptions: readonly PanoramaOption[]
  /**
   * Clearing the panorama sends the key with the value undefined, so a merge must not skip
   * undefined values or the old image would stay.
   */
  onUpdateStage: (patch: Partial<DirectorStageSettings>) => void
}

/**
 * Maps the stored background to the last part of its text key. The literal types let the composed
 * key be checked, so a new background needs an entry here as well as in the choices.
 */
const BACKGROUND_NAMES = { dark: 'backgroundDark', light: 'backgroundLight', transparent: 'backgroundTransparent' } as const
/**
 * Pairs a setting with the last part of its text key, in the order the switches appear. The first
 * entry has to name a boolean setting, since its value goes straight into the switch. A further
 * pair is enough to add another switch, provided its text exists.
 */
const TOGGLES = [
  ['gridVisible', 'grid'],
  ['snapToGrid', 'snap'],
  ['groundVisible', 'ground'],
  ['labelsVisible', 'labels'],
] as const

/**
 * Scale is stored as a factor and shown as a percentage. The rounding hides floating point
 * remainders: 1.1 times 100 is slightly more than 110 and reads 110%. The ground values use two
 * fixed decimals, so 0.5 reads 0.50 and the text keeps its width while the slider moves.
 */
export function SceneInspector({ stage, panoramaOptions, onUpdateStage: update }: SceneInspectorProps) {
  const { t } = useI18n()
  return (
    <>
      <InspectorHeading icon={MapIcon} title={t('directorStage.scene.settings')} />
      <InspectorBody>
        <InspectorGroup icon={Grid3x3} label={t('directorStage.scene.display')}>
          <SliderField
            label={t('directorStage.scene.scale')}
            value={stage.scale}
            valueText={`${Math.round(stage.scale * 100)}%`}
            {...{ min: 0.1, max: 10, step: 0.1 }}
            onChange={(scale) => update({ scale })}
          />
          <VectorEditor label={t('directorStage.scene.position')} value={stage.position} onChange={(position) => update({ position })} />
          <VectorEditor
            label={t('directorStage.scene.rotation')}
            value={stage.rotation}
            degrees
            onChange={(rotation) => update({ rotation })}
          />
          <ChoiceField
            label={t('directorStage.scene.background')}
            value={stage.background}
            choices={['dark', 'light', 'transparent']}
            nameOf={(background) => t(`directorStage.scene.${BACKGROUND_NAMES[background]}`)}
            onChange={(background) => update({ background })}
          />
          {TOGGLES.map(([field, name]) => (
            <ToggleRow
              key={field}
              label={t(`directorStage.scene.${name}`)}
              active={stage[field]}
              onChange={(active) => update({ [field]: active })}
            />
          ))}
          <SliderField
            label={t('directorStage.scene.groundOpacity')}
            value={stage.groundOpacity}
            valueText={stage.groundOpacity.toFixed(2)}
            {...{ min: 0, max: 1, step: 0.05 }}
            onChange={(groundOpacity) => update({ groundOpacity })}
          />
          <SliderField
            label={t('directorStage.scene.groundHeight')}
            value={stage.groundHeight}
            valueText={stage.groundHeight.toFixed(2)}
            {...{ min: -2, max: 2, step: 0.05 }}
            onChange={(groundHeight) => update({ groundHeight })}
          />
        </InspectorGroup>
        <PanoramaFields panorama={stage.panorama} options={panoramaOptions} onChange={(panorama) => update({ panorama })} />
      </InspectorBody>
    </>
  )
}
