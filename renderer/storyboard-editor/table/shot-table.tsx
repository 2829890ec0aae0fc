import { Plus } from 'lucide-react'
import { Fragment, useEffect, useState } from 'react'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { Button } from '../../foundation/controls'
import type { ShotVideoState } from '../cells/shot-video-button'
import { countEditorialShots, type SceneSegment } from '../review/scene-segments'
import { type ShotLinkReview, ShotLinkTableRow } from '../review/shot-link-review'
import { StoryboardSceneTableRow } from '../review/storyboard-scene-table-row'
import { type DialogTextKey, useDialogText } from '../use-dialog-text'
import { TEXT_COLUMNS } from './text-columns'
import { UnitRows } from './unit-rows'
import { useShotDragging } from './use-shot-dragging'
import type { ShotNavigation } from './use-shot-navigation'
import type { ShotOperations } from './use-shot-operations'
import { useVisibleUnits } from './use-visible-units'

export interface ShotTableProps {
  segments: readonly SceneSegment[]
  /** Review i is of the link from unit i to the next. */
  linkReviews: readonly ShotLinkReview[]
  detailed: boolean
  composingShotIds: ReadonlySet<string>
  actionsDisabled: boolean
  promptDisabled: boolean
  /** Of the longest clip that the video model makes. */
  mostSeconds: number | undefined
  mentionOptions: readonly AssetMentionOption[]
  videoStateOf: (shotId: string) => ShotVideoState
  operations: ShotOperations
  navigation: ShotNavigation
}

interface Column {
  title: DialogTextKey
  /** In pixels. The picture's column has none and takes what is left; the stylesheet has those of the fixed ones. */
  width?: number
  /** Its texts are long, so it grows with a table that is wider than its least width. */
  grows?: true
  fixed?: 'prompt' | 'video' | 'actions'
}

const CONTENT_COLUMNS: Column[] = [
  { title: 'shots.visualDescription' },
  { title: 'shots.shotSize', width: 90 },
  ...TEXT_COLUMNS.map(({ title, width }) => ({ title, width, grows: true as const })),
  { title: 'prompts.videoPrompt', fixed: 'prompt' },
  { title: 'prompts.tryShot', fixed: 'video' },
  { title: 'shots.actions', fixed: 'actions' },
]
const COMPACT_COLUMNS: Column[] = [{ title: 'shots.index', width: 64 }, { title: 'shots.duration', width: 96 }, ...CONTENT_COLUMNS]
const DETAILED_COLUMNS: Column[] = [
  { title: 'shots.index', width: 64 },
  { title: 'shots.durationHint', width: 124 },
  { title: 'shots.directorPlan', width: 260 },
  { title: 'shots.acceptanceCriteria', width: 200 },
  ...CONTENT_COLUMNS,
]

export function ShotTable({ segments, linkReviews, composingShotIds, videoStateOf, navigation, ...shared }: ShotTableProps) {
  const { detailed, operations } = shared
  const text = useDialogText()
  const columns = detailed ? DETAILED_COLUMNS : COMPACT_COLUMNS
  const [focusedShotId, setFocusedShotId] = useState<string>()
  const { dragged, dropTarget, drag, acceptDrops } = useShotDragging(operations)
  const { scrollRef, units, gapAfter, measure, followScroll } = useVisibleUnits(segments, [focusedShotId, dragged?.shotId], navigation)

  useEffect(() => {
    scrollRef.current?.scrollTo({ left: 0 })
  }, [scrollRef, detailed])
  useEffect(() => {
    const area = scrollRef.current
    area?.addEventListener('wheel', holdFixedColumns, { capture: true, passive: false })
    return () => area?.removeEventListener('wheel', holdFixedColumns, { capture: true })
  }, [scrollRef])

  return (
    <div
      ref={scrollRef}
      className="shot-table-area"
      onScroll={(event) => event.target === event.currentTarget && followScroll(event.currentTarget)}
    >
      <table data-detailed={detailed} className="shot-table">
        <thead>
          <tr>
            {columns.map(({ title, width, grows, fixed }) => (
              <th
                key={title}
                data-fixed={fixed}
                style={{ width: grows ? `max(${width}px, ${width} / var(--least-width) * 100cqw)` : width }}
              >
                <span className={fixed === 'actions' ? 'sr-only' : undefined}>{text(title)}</span>
              </th>
            ))}
          </tr>
        </thead>
        {units.map(({ segment, index, gapBefore }) => {
          const { shot } = segment
          const composing = composingShotIds.has(shot.id)
          const nextId = segments[index + 1]?.shot.id
          const ownDrag = dragged?.shotId === shot.id ? dragged : undefined
          const linkReview = detailed && countEditorialShots(shot) === 1 ? linkReviews[index] : undefined
          return (
            <Fragment key={shot.id}>
              <Gap height={gapBefore} />
              <tbody
                ref={measure}
                data-index={index}
                data-active={shot.id === navigation.activeShotId || undefined}
                data-focused={shot.id === navigation.destination?.shotId || undefined}
                data-dragged={(ownDrag && ownDrag.segmentIndex === undefined) || undefined}
                data-drop={dropTarget?.shotId === shot.id ? dropTarget.position : undefined}
                onFocus={() => setFocusedShotId(shot.id)}
                {...(!composing && acceptDrops(shot.id))}
              >
                <StoryboardSceneTableRow segment={segment} columnCount={columns.length} showQualityStatus={detailed} />
                <UnitRows
                  {...shared}
                  {...videoStateOf(shot.id)}
                  unit={shot}
                  firstNumber={segment.editorialFrom}
                  mergeableNextId={nextId && !composingShotIds.has(nextId) ? nextId : undefined}
                  composing={composing}
                  draggedSegmentIndex={ownDrag?.segmentIndex}
                  onDrag={drag}
                />
                {linkReview && <ShotLinkTableRow {...linkReview} columnCount={columns.length} />}
              </tbody>
            </Fragment>
          )
        })}
        <Gap height={gapAfter} />
        <tfoot>
          <tr className="shot-band-row">
            <td colSpan={columns.length}>
              <div className="shot-band py-2">
                <Button
                  type="button"
                  variant="ghostSecondary"
                  size="sm"
                  iconLeft={<Plus />}
                  disabled={shared.actionsDisabled}
                  onClick={() => navigation.navigateToShot(operations.addShot())}
                >
                  {text('prompts.addShot')}
                </Button>
              </div>
            </td>
          </tr>
        </tfoot>
      </table>
    </div>
  )
}

/** Stands for units that are not drawn. */
function Gap({ height }: { height: number }) {
  if (height <= 0) return null
  return (
    <tbody aria-hidden>
      <tr style={{ height }} />
    </tbody>
  )
}

/** A sideways gesture over columns that stand still would move others, away from the pointer. */
function holdFixedColumns(event: WheelEvent) {
  const isSideways = event.shiftKey || Math.abs(event.deltaX) > Math.abs(event.deltaY)
  if (!isSideways || !(event.target instanceof Element && event.target.closest('[data-fixed]'))) return
  event.preventDefault()
  event.stopPropagation()
}
