/*
 * Draws the packages as columns in two rows, headers above cards, inside one scrolling area.
 * Resolution, expansion and hover live here rather than in the cards, so a change in one column
 * shows in all of them and the model rows stay level. The hover band across the columns is moved
 * directly in the DOM by `placeBand`, outside of React's state. `useTableLayout` gets the model
 * counts and returns the collapsed row counts and the scroll state for the pager buttons.
 */
import { ChevronDown, ChevronLeft, ChevronRight, ChevronUp } from 'lucide-react'
import { type PointerEvent, type ReactNode, useRef, useState } from 'react'
import type { BillingSelection } from '#bridge/billing'
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { Button, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { CreditGenerationEstimates } from './credit-generation-estimates'
import { CreditPackageCard, CreditPackageHeader } from './credit-package-column'
import { packageGenerationModels, type SelectedResolutions } from './package-models'
import { MAX_COLLAPSED_ROWS, type PackageColumn } from './package-rules'
import { useTableLayout } from './use-table-layout'
import './package-table.css'

export interface Pricing {
  /**
   * Undefined gives empty model lists, which `packageGenerationModels` allows for.
   */
  account: CloudGenerationAccount | undefined
  /**
   * Concerns the estimates only. The `loading` of the table stands for the packages and draws
   * skeleton columns.
   */
  loading: boolean
  onRetry: () => void
}

interface PackageTableProps {
  columns: PackageColumn[]
  loading: boolean
  pricing: Pricing
  submitting: boolean
  /**
   * Decides which header shows the spinner. A custom amount is an object and equals no package id,
   * so no header spins for it.
   */
  lastChoice: BillingSelection | undefined
  onPurchase: (packageId: string) => void
}

const KEYS = 'account.credits.recharge.catalog'
/**
 * `side` is both the key into `canScroll` and the end of the text key. Both buttons appear as soon
 * as one direction can scroll, and the other is merely disabled.
 */
const PAGERS = [
  { side: 'previous', direction: -1, Icon: ChevronLeft, place: '-left-7' },
  { side: 'next', direction: 1, Icon: ChevronRight, place: '-right-7' },
] as const

/** A column for each package: its pinned header, and what its credits buy. */
export function PackageTable({ columns, loading, pricing, submitting, lastChoice, onPurchase }: PackageTableProps) {
  const { t } = useI18n()
  // Keyed by media and model, not by package: switching a resolution in one card switches it in
  // every card.
  const [selected, setSelected] = useState<SelectedResolutions>({})
  // Matters only with `hasMore`. Expanded, or with few models, the cards get `Infinity` as their
  // row count and show everything.
  const [expanded, setExpanded] = useState(false)
  // A package has one cell among the headers and one among the cards. The shared id highlights
  // both when the pointer is over either.
  const [hoveredId, setHoveredId] = useState<string | null>(null)
  const models = packageGenerationModels(pricing.account)
  // One long list is enough: 5 videos and 2 images already bring the button.
  const hasMore = Math.max(models.video.length, models.image.length) > MAX_COLLAPSED_ROWS
  const { area, collapsedRows, canScroll, scrollByPage } = useTableLayout(models.video.length, models.image.length)
  const band = useRef<HTMLDivElement>(null)

  // Used for the headers and for the cards, so both have the same columns in the same order.
  const row = (className: string, cell: (column: PackageColumn) => ReactNode) => (
    <div role="group" aria-label={t(`${KEYS}.selectPackage`)} className={className}>
      {loading && [0, 1, 2, 3].map((place) => <Skeleton key={place} className="package-cell my-1 h-48" />)}
      {columns.map((column) => (
        <div
          key={column.offer.id}
          className="package-cell"
          data-package-id={column.offer.id}
          data-tone={column.tone}
          data-highlighted={column.offer.id === hoveredId || undefined}
          onPointerEnter={() => setHoveredId(column.offer.id)}
          onPointerLeave={() => setHoveredId(null)}
        >
          {cell(column)}
        </div>
      ))}
    </div>
  )

  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div
        ref={area}
        className="min-h-0 flex-1 overflow-auto"
        onPointerMove={(event) => placeBand(band.current, event)}
        onPointerLeave={() => placeBand(band.current)}
        onScroll={() => placeBand(band.current)}
      >
        <div className="package-table">
          {row('package-headers', (column) => (
            <CreditPackageHeader
              column={column}
              disabled={submitting}
              loading={submitting && lastChoice === column.offer.id}
              onPurchase={() => onPurchase(column.offer.id)}
            />
          ))}
          {row('package-cards', ({ offer }) => (
            <CreditPackageCard offer={offer}>
              {(['video', 'image'] as const).map((media) => (
                <CreditGenerationEstimates
                  key={media}
                  credits={offer.credits}
                  media={media}
                  models={models[media]}
                  shownCount={hasMore && !expanded ? collapsedRows[media] : Infinity}
                  loading={pricing.loading}
                  selectedResolutions={selected}
                  onSelectResolution={(key, resolution) => setSelected({ ...selected, [key]: resolution })}
                  onRetry={pricing.onRetry}
                />
              ))}
            </CreditPackageCard>
          ))}
          <div ref={band} hidden className="pointer-events-none absolute inset-x-0 bg-fill-hover" />
        </div>
      </div>
      {hasMore && (
        <Button
          variant="ghost"
          className="mt-2 flex-none self-center"
          aria-expanded={expanded}
          iconRight={expanded ? <ChevronUp /> : <ChevronDown />}
          onClick={() => setExpanded(!expanded)}
        >
          {t(expanded ? `${KEYS}.estimates.lessBenefits` : `${KEYS}.estimates.moreBenefits`)}
        </Button>
      )}
      {(canScroll.previous || canScroll.next) &&
        PAGERS.map(({ side, direction, Icon, place }) => (
          <Button
            key={side}
            variant="overlay"
            size="icon"
            round
            className={`absolute top-1/2 z-10 -translate-y-1/2 ${place}`}
            aria-label={t(`${KEYS}.pagination.${side}`)}
            disabled={submitting || !canScroll[side]}
            onClick={() => scrollByPage(direction)}
          >
            <Icon />
          </Button>
        ))}
    </div>
  )
}

/** Lays the band over the model's row in all columns. Without React, so that the pointer never redraws the table. */
function placeBand(band: HTMLElement | null, event?: PointerEvent): void {
  // The ref is null while the band isn't mounted.
  if (!band?.parentElement) return
  // Called without an event on scrolling and on leaving, because the row under the pointer is then
  // no longer known. That leaves `row` undefined and hides the band.
  const row = event?.target instanceof Element ? event.target.closest('[data-model-id]')?.getBoundingClientRect() : undefined
  // React doesn't undo this on a redraw, since the `hidden` prop in the markup never changes.
  band.hidden = !row
  // Both tops are measured from the viewport, and their difference is the place within the table,
  // however far it is scrolled: a row at 340 in a table at 100 gives 240px.
  if (row) Object.assign(band.style, { top: `${row.top - band.parentElement.getBoundingClientRect().top}px`, height: `${row.height}px` })
}
