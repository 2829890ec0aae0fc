import { GripVertical } from 'lucide-react'
import { type ComponentProps, memo } from 'react'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import {
  expandGeneratedScriptGenerationUnit,
  resolveGeneratedScriptEditorialDurationSeconds,
} from '#schema/production/shots/editorial-shots'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import {
  createDirectorPlanPatch,
  createDurationPatch,
  createEditorialDurationPatch,
  createSegmentDurationPatch,
  createSegmentTextPatch,
  createTextPatch,
  type ShotTextEdit,
} from '#schema/scripts/shots/shot-patches'
import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import { toGeneratedScriptMentionRefs } from '#schema/scripts/mentions/stored-mention-refs'
import { WithTooltip } from '../../foundation/overlays'
import { EditableDurationCell } from '../cells/editable-duration-cell'
import { EditableTextCell } from '../cells/editable-text-cell'
import { FinalPromptPreviewButton } from '../cells/final-prompt-preview-button'
import { ShotActionMenu } from '../cells/shot-action-menu'
import { ShotSizeField } from '../cells/shot-size-field'
import { PricedShotVideoButton } from '../cells/priced-shot-video-button'
import type { ShotVideoState } from '../cells/shot-video-button'
import { StoryboardDirectorPlanCell } from '../review/storyboard-director-plan-cell'
import { useDialogText } from '../use-dialog-text'
import { TEXT_COLUMNS } from './text-columns'
import type { DraggedShot } from './use-shot-dragging'
import type { ShotOperations } from './use-shot-operations'

/** Plain values and things that stay the same, so that scrolling draws only the units that come into view. */
export interface UnitRowsProps extends ShotVideoState {
  unit: GeneratedScriptShot
  /** Of the longest clip that the video model makes. */
  mostSeconds: number | undefined
  /** The number of its first editorial shot. */
  firstNumber: number
  /** Given when the next unit can be merged into this one. */
  mergeableNextId: string | undefined
  composing: boolean
  detailed: boolean
  actionsDisabled: boolean
  promptDisabled: boolean
  draggedSegmentIndex: number | undefined
  mentionOptions: readonly AssetMentionOption[]
  operations: ShotOperations
  onDrag: (dragged: DraggedShot | undefined) => void
}

/** A unit of several segments has a row for each; any other is one row of its own fields. */
export const UnitRows = memo(function UnitRows(props: UnitRowsProps) {
  const { unit, firstNumber, composing, detailed, mentionOptions, operations, onDrag } = props
  const text = useDialogText()
  const segments = unit.timelineSegments ?? []
  const isMany = segments.length > 1
  const rows = isMany ? segments : [unit]
  const cutSeconds = isMany ? expandGeneratedScriptGenerationUnit(unit).map(resolveGeneratedScriptEditorialDurationSeconds) : []

  const dragHandle = (segmentIndex?: number): ComponentProps<'span'> => ({
    // A grouping under way knows the shots by their numbers.
    draggable: !composing && !props.actionsDisabled,
    onDragStart({ dataTransfer }) {
      dataTransfer.effectAllowed = 'move'
      onDrag({ shotId: unit.id, segmentIndex })
    },
    onDragEnd: () => onDrag(undefined),
  })

  return rows.map((row, index) => {
    function commit(typed: ShotTextEdit) {
      const edit = { ...typed, mostSeconds: props.mostSeconds }
      operations.updateShot(unit.id, (stored, script) =>
        isMany ? createSegmentTextPatch(script, stored, index, edit) : createTextPatch(script, stored, edit),
      )
    }
    return (
      <tr key={index} data-segment={index} data-dragged={props.draggedSegmentIndex === index || undefined} className="shot-row">
        <td>
          <span {...dragHandle(segments.length > 0 ? index : undefined)} className="shot-handle font-semibold text-fg">
            <GripVertical size={14} className="flex-none text-fg-muted" />
            {firstNumber + index}
          </span>
          {index === 0 && segments.length > 0 && (
            <span {...dragHandle()} className="shot-handle mt-1 text-2xs text-fg-muted">
              {text(segments.length === 1 ? 'prompts.generationUnitSegment' : 'prompts.generationUnitSegments', { count: segments.length })}
            </span>
          )}
        </td>
        <td>
          {isMany ? (
            <EditableDurationCell
              label={text('shots.duration')}
              value={cutSeconds[index] ?? row.durationSeconds}
              disabled={composing}
              onCommit={(seconds) => operations.updateShot(unit.id, (stored) => createSegmentDurationPatch(stored, index, seconds))}
            />
          ) : (
            <UnitDurations {...props} />
          )}
        </td>
        {detailed && index === 0 && <DirectionCells {...props} rowSpan={rows.length} />}
        <td className="text-fg">
          <EditableTextCell
            label={text('shots.visualDescription')}
            field={`${unit.id} ${index} visualDescription`}
            value={row.visualDescription}
            disabled={composing}
            mentionOptions={mentionOptions}
            onCommit={(typed, references) =>
              commit({ field: 'visualDescription', text: typed, mentionRefs: references && toGeneratedScriptMentionRefs(references) })
            }
          />
        </td>
        <td>
          <ShotSizeField
            value={row.shotSize}
            spreadsheetSource={row.spreadsheetSource}
            disabled={composing}
            onValueChange={(size) => commit({ field: 'shotSize', text: size })}
          />
        </td>
        {TEXT_COLUMNS.map(({ field, title }) => (
          <td key={field} className={field === 'dialogueOrNarration' ? 'text-fg' : undefined}>
            <EditableTextCell
              label={text(title)}
              field={`${unit.id} ${index} ${field}`}
              value={row[field]}
              disabled={composing}
              onCommit={(typed) => commit({ field, text: typed })}
            />
          </td>
        ))}
        {index === 0 && <FixedCells {...props} rowSpan={rows.length} />}
      </tr>
    )
  })
})

function UnitDurations({ unit, composing, detailed, operations }: UnitRowsProps) {
  const text = useDialogText()
  const clip = (
    <EditableDurationCell
      label={text('shots.duration')}
      value={unit.durationSeconds}
      disabled={composing}
      onCommit={(seconds) => operations.updateShot(unit.id, (stored) => createDurationPatch(stored, seconds))}
    />
  )
  const cutSeconds = unit.editorialDurationSeconds ?? unit.durationSeconds
  const cut = (
    <EditableDurationCell
      label={text('shots.editorialDuration')}
      value={cutSeconds}
      disabled={composing}
      onCommit={(seconds) => operations.updateShot(unit.id, (stored) => createEditorialDurationPatch(stored, seconds))}
    />
  )
  if (!detailed && cutSeconds === unit.durationSeconds) return clip
  const [seconds, cutTo] = [unit.durationSeconds, cutSeconds].map(formatScriptDurationSeconds) as [string, string]
  return (
    <WithTooltip tooltip={cutTo === seconds ? undefined : text('shots.durationsHelp', { seconds, cutTo })} side="right">
      <div className="grid grid-cols-[auto_1fr] gap-x-2 gap-y-3.5 whitespace-nowrap">
        <span className="pt-0.5 text-2xs text-fg-muted">{text('shots.duration')}</span>
        <div>{clip}</div>
        <span className="pt-0.5 text-2xs text-fg-muted">{text('shots.editorialDuration')}</span>
        <div>{cut}</div>
      </div>
    </WithTooltip>
  )
}

function DirectionCells({ unit, composing, operations, rowSpan }: UnitRowsProps & { rowSpan: number }) {
  const text = useDialogText()
  return (
    <>
      <td rowSpan={rowSpan}>
        <StoryboardDirectorPlanCell
          shot={unit}
          disabled={composing}
          onCommit={(plan) => operations.updateShot(unit.id, (stored) => createDirectorPlanPatch(stored, plan))}
        />
      </td>
      <td rowSpan={rowSpan}>
        {rowSpan > 1 ? (
          unit.acceptanceCriteria || <span className="text-fg-muted">{text('emptyValue')}</span>
        ) : (
          <EditableTextCell
            label={text('shots.acceptanceCriteria')}
            field={`${unit.id} acceptanceCriteria`}
            value={unit.acceptanceCriteria}
            disabled={composing}
            onCommit={(acceptanceCriteria) => operations.updateShot(unit.id, () => ({ acceptanceCriteria }))}
          />
        )}
      </td>
    </>
  )
}

function FixedCells(props: UnitRowsProps & { rowSpan: number }) {
  const { unit, composing, mergeableNextId: sourceId, operations, rowSpan } = props
  const { submitting, disabled, ready, missingPictures, video, isOutdated, hasShotChanged } = props
  return (
    <>
      <td rowSpan={rowSpan} data-fixed="prompt">
        <FinalPromptPreviewButton
          shot={unit}
          composing={composing}
          disabled={props.promptDisabled}
          options={props.mentionOptions}
          onClick={() => operations.openPrompt(unit.id)}
        />
      </td>
      <td rowSpan={rowSpan} data-fixed="video">
        <PricedShotVideoButton
          shotId={unit.id}
          {...{ submitting, disabled, ready, missingPictures, video, isOutdated, hasShotChanged, operations }}
        />
      </td>
      <td rowSpan={rowSpan} data-fixed="actions">
        <ShotActionMenu
          disabled={props.actionsDisabled || composing}
          onMergeWithNext={sourceId ? () => operations.requestMerge({ targetId: unit.id, sourceId }) : undefined}
          onSplit={rowSpan > 1 ? () => operations.splitShotUnit(unit.id) : undefined}
          onDelete={() => operations.requestDelete(unit.id)}
        />
      </td>
    </>
  )
}
