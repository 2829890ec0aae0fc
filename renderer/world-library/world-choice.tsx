/*
 * Turns a world's summary into a card for a dialog, with its date, workspace marker and preview,
 * and provides placeholders for the time of loading. The caller keeps the selection and handles
 * the clicks.
 */
import type { WorldSummary } from '#schema/records/world'
import { Skeleton } from '../foundation/controls'
import { libraryEntityCardSizeClass } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { useCompactDate } from '../library/collections/use-compact-date'
import { describeWorkspace } from '../library/collections/workspace-marker'
import { useWorldPreview } from '../library/worlds/use-world-preview'
import { WorldSummaryCard, type WorldSummaryCardProps } from '../library/worlds/world-summary-card'

/**
 * Just what the dialog decides; the other card properties are derived from the world.
 */
type WorldChoiceProps = Pick<WorldSummaryCardProps, 'selected' | 'selectionActive' | 'disabled' | 'showStats' | 'onClick'>

/** A world as a dialog offers it. */
export function WorldChoice({ world, ...card }: WorldChoiceProps & { world: WorldSummary }) {
  const { t } = useI18n()
  const formatDate = useCompactDate()
  return (
    <WorldSummaryCard
      {...card}
      worldName={world.name}
      marker={describeWorkspace(Boolean(world.ownerId), t)}
      meta={formatDate(world.updatedAt)}
      preview={useWorldPreview(world)}
    />
  )
}

/**
 * The index will do as a key, because the placeholders are alike and never change places.
 */
export function CardSkeletons({ count }: { count: number }) {
  return Array.from({ length: count }, (_, index) => <Skeleton key={index} aria-hidden className={libraryEntityCardSizeClass} />)
}
