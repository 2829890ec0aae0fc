/*
 * Edits one object of the stage, either an actor or another kind of thing. Changes leave as
 * patches through onUpdate, and the object passed back in afterwards is what the fields show.
 * Actors get two tabs, one for properties and one for poses, while other objects show the
 * properties directly. The only state kept here is which tab is open.
 */
import { Eye, EyeOff, Lock, LockOpen, Move3d, Palette, PersonStanding, Shapes } from 'lucide-react'
import { useState } from 'react'
import { type DirectorStageObject, type DirectorStageTransform, normalizeTransform } from '#schema/production/director-stage/director-stage'
import {
  DIRECTOR_STAGE_ACTOR_PRESETS,
  DIRECTOR_STAGE_PALETTES,
  DIRECTOR_STAGE_POSE_PRESETS,
} from '#schema/production/director-stage/director-stage-presets'
import { Button, classNames, Tabs, TabsContent, TabsList, TabsTrigger } from '../../foundation/controls'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { ChoiceField, NameField, VectorEditor } from './inspector-fields'
import {
  InspectorActionRow,
  type InspectorActions,
  InspectorBody,
  InspectorGroup,
  InspectorHeading,
  PaletteSwatch,
} from './inspector-parts'

interface ObjectFieldsProps {
  object: DirectorStageObject
  /**
   * Only top-level properties can be left out of a patch. A nested one such as transform has to be
   * sent complete.
   */
  onUpdate: (patch: Partial<DirectorStageObject>) => void
}

/**
 * The lower end stays above zero, because a scale of zero would flatten the object and a negative
 * one would mirror it.
 */
const SCALE_RANGE = { min: 0.05, max: 5, step: 0.05 }

/**
 * Reset sends the standing pose and the transform that normalizeTransform makes from an empty
 * object, both in one patch. Name, colour, body type, visibility and lock are not part of it and
 * keep their values. The icons in the heading show the present state, while their labels name what
 * a click will do: a visible object has the open eye and the label for hiding.
 */
export function ObjectInspector({ object, onUpdate, ...actions }: ObjectFieldsProps & InspectorActions) {
  const { t } = useI18n()
  // Kept above the choice between actor and other objects, so the open tab is remembered for as
  // long as the inspector stays mounted, even if a different object is passed in.
  const [tab, setTab] = useState('properties')
  const { kind, name, visible, locked } = object
  // Built once because it has two possible places: inside the properties tab for actors, or
  // straight in the body for the rest.
  const properties = <ObjectProperties object={object} onUpdate={onUpdate} />
  return (
    <>
      <InspectorHeading icon={kind === 'actor' ? PersonStanding : Shapes} title={name}>
        <ToolButton
          icon={visible ? Eye : EyeOff}
          label={t(`directorStage.actions.${visible ? 'hide' : 'show'}`)}
          onClick={() => onUpdate({ visible: !visible })}
        />
        <ToolButton
          icon={locked ? Lock : LockOpen}
          label={t(`directorStage.actions.${locked ? 'unlock' : 'lock'}`)}
          onClick={() => onUpdate({ locked: !locked })}
        />
      </InspectorHeading>
      <InspectorBody>
        {kind === 'actor' ? (
          <Tabs value={tab} onValueChange={setTab}>
            <TabsList className="mx-4 mt-3">
              <TabsTrigger value="properties">{t('directorStage.inspector.properties')}</TabsTrigger>
              <TabsTrigger value="pose">{t('directorStage.inspector.pose')}</TabsTrigger>
            </TabsList>
            <TabsContent value="properties">{properties}</TabsContent>
            <TabsContent value="pose">
              <PoseChoices object={object} onUpdate={onUpdate} />
            </TabsContent>
          </Tabs>
        ) : (
          properties
        )}
      </InspectorBody>
      <InspectorActionRow {...actions} onReset={() => onUpdate({ pose: 'stand', transform: normalizeTransform({}) })} />
    </>
  )
}

/**
 * The current pose is marked twice, by colour for the eye and by aria-pressed for screen readers.
 * A click sends the pose alone, so the actor's place, rotation and scale stay as they were.
 */
function PoseChoices({ object, onUpdate }: ObjectFieldsProps) {
  const { t } = useI18n()
  return (
    <div className="grid grid-cols-4 gap-1 p-4">
      {DIRECTOR_STAGE_POSE_PRESETS.map((pose) => (
        <Button
          key={pose}
          variant="secondary"
          aria-pressed={pose === object.pose}
          className={classNames('h-11 px-1 text-xs leading-tight whitespace-normal', pose === object.pose && 'bg-accent text-accent-fg')}
          onClick={() => onUpdate({ pose })}
        >
          {t(`directorStage.posePresets.${pose}`)}
        </Button>
      ))}
    </div>
  )
}

/**
 * The body type field depends on actorPreset being set and not on the object's kind. Rotation is
 * stored in radians and edited in degrees, and scale swaps the default range in metres for its
 * own.
 */
function ObjectProperties({ object, onUpdate }: ObjectFieldsProps) {
  const { t } = useI18n()
  const { transform } = object
  // Fills the untouched parts in from the current transform. Moving to [1, 0, 2] therefore sends
  // that position together with the present rotation and scale. Sending the position alone would
  // lose both in an owner that replaces transform as a whole.
  const move = (part: Partial<DirectorStageTransform>) => onUpdate({ transform: { ...transform, ...part } })
  return (
    <>
      <InspectorGroup icon={Palette} label={t('directorStage.inspector.appearance')}>
        <NameField name={object.name} onChange={(name) => onUpdate({ name })} />
        {object.actorPreset && (
          <ChoiceField
            label={t('directorStage.inspector.bodyType')}
            value={object.actorPreset}
            choices={DIRECTOR_STAGE_ACTOR_PRESETS}
            nameOf={(preset) => t(`directorStage.actorPresets.${preset}`)}
            onChange={(actorPreset) => onUpdate({ actorPreset })}
          />
        )}
        <ChoiceField
          label={t('directorStage.inspector.color')}
          value={object.palette}
          choices={DIRECTOR_STAGE_PALETTES}
          nameOf={(palette) => (
            <span className="flex items-center gap-2">
              <PaletteSwatch palette={palette} />
              {t(`directorStage.palettes.${palette}`)}
            </span>
          )}
          onChange={(palette) => onUpdate({ palette })}
        />
      </InspectorGroup>
      <InspectorGroup icon={Move3d} label={t('directorStage.inspector.transform')}>
        <VectorEditor
          label={t('directorStage.inspector.position')}
          value={transform.position}
          onChange={(position) => move({ position })}
        />
        <VectorEditor
          label={t('directorStage.inspector.rotation')}
          value={transform.rotation}
          degrees
          onChange={(rotation) => move({ rotation })}
        />
        <VectorEditor
          label={t('directorStage.inspector.scale')}
          value={transform.scale}
          range={SCALE_RANGE}
          onChange={(scale) => move({ scale })}
        />
      </InspectorGroup>
    </>
  )
}
