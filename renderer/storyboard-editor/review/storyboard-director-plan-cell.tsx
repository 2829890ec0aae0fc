import { Fragment } from 'react'
import {
  type DirectorPlan,
  GENERATED_SCRIPT_SHOT_GENERATION_MODES,
  resolveGeneratedScriptShotDirectorPlan,
} from '#schema/production/director-plan'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { useDialogText } from '../use-dialog-text'
import { ChoiceField, DraftFormPopover, FormHeading, LinesField, TextField } from './draft-form'

export interface StoryboardDirectorPlanCellProps {
  shot: GeneratedScriptShot
  disabled: boolean
  onCommit: (plan: DirectorPlan) => void
}

const SECTIONS = [
  ['storySection', ['sceneLocation', 'sceneBeat', 'dramaticPurpose', 'infoPayload']],
  ['stagingSection', ['cameraAngle', 'composition', 'blocking']],
  ['beatsSection', ['openingFrame', 'firstFrameState', 'actionProgression', 'closingFrame', 'lastFrameState']],
  ['generationSection', ['propContinuity', 'referenceStrategy', 'transitionIntent']],
] as const

const PROP_STATES = [
  ['initial', 'propStateInitial'],
  ['change', 'propStateChange'],
  ['final', 'propStateFinal'],
  ['forbidden', 'propStateForbidden'],
] as const

const NO_PROP_STATE = { initial: '', change: '', final: '', forbidden: '' }

export function StoryboardDirectorPlanCell({ shot, disabled, onCommit }: StoryboardDirectorPlanCellProps) {
  const text = useDialogText()
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const beats = [plan.openingFrame, plan.actionProgression, plan.closingFrame].map((beat, step) => `T${step} ${beat || '—'}`)
  const summary = (
    <button type="button" className="shot-cell">
      <span className="line-clamp-2 text-fg">{plan.dramaticPurpose || plan.sceneBeat || text('emptyValue')}</span>
      <span className="mt-1 line-clamp-2 text-xs">{beats.join(' · ')}</span>
      <span className="mt-1 block text-2xs text-fg-muted">{text(`directorPlan.generationModes.${plan.generationMode}`)}</span>
    </button>
  )
  return (
    <DraftFormPopover
      trigger={summary}
      title={text('directorPlan.title')}
      description={text('directorPlan.description')}
      disabled={disabled}
      value={plan}
      onCommit={onCommit}
    >
      {(draft, change) => (
        <>
          {SECTIONS.map(([section, fields]) => (
            <Fragment key={section}>
              <FormHeading>{text(`directorPlan.${section}`)}</FormHeading>
              {fields.map((field) => (
                <TextField
                  key={field}
                  label={text(`directorPlan.${field}`)}
                  value={draft[field]}
                  wide={field === 'blocking'}
                  onChange={(typed) => change({ [field]: typed })}
                />
              ))}
            </Fragment>
          ))}
          <FormHeading>{text('directorPlan.propContinuity')}</FormHeading>
          {PROP_STATES.map(([field, name]) => (
            <TextField
              key={field}
              label={text(`directorPlan.${name}`)}
              value={draft.propState?.[field] ?? ''}
              onChange={(typed) => change({ propState: { ...NO_PROP_STATE, ...draft.propState, [field]: typed } })}
            />
          ))}
          <FormHeading>{text('directorPlan.constraintsSection')}</FormHeading>
          <ChoiceField
            label={text('directorPlan.generationMode')}
            value={draft.generationMode}
            choices={GENERATED_SCRIPT_SHOT_GENERATION_MODES}
            labelOf={(mode) => text(`directorPlan.generationModes.${mode}`)}
            onChange={(generationMode) => change({ generationMode })}
          />
          <LinesField
            label={text('directorPlan.physicalConstraints')}
            value={draft.physicalConstraints}
            onChange={(physicalConstraints) => change({ physicalConstraints })}
          />
        </>
      )}
    </DraftFormPopover>
  )
}
