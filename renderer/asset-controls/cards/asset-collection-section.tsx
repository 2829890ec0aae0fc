/*
 * Lays out a collection of assets as a titled grid, and joins to each card what the plain
 * `WorldAssetCard` knows nothing of: a generation run, an outdated picture, selection and the way
 * to the canvas. The section maps its items to `AssetCollectionCard`, which turns those facts into
 * the slots of the card. Selection isn't kept here; it arrives with the items and changes through
 * their callbacks.
 */
import { Link2, TriangleAlert } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { OutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import type { WorldAssetKind } from '#schema/records/world'
import { Button, classNames } from '../../foundation/controls'
import { localizeGenerationError } from '../../foundation/errors'
import { WithTooltip } from '../../foundation/overlays'
import {
  CollectionCreateCard,
  CollectionSelectionCheckbox,
  collectionGridClassName,
  hoverRevealClassName,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { ImageGenerationTaskMedia } from '../../generation-controls'
import { CardNoticeOverlay } from '../../library/collections/card-notice'
import { ASSET_KIND_ICONS } from './asset-kinds'
import { WorldAssetCard, type WorldAssetCardProps } from './world-asset-card'

export interface AssetCollectionItem extends WorldAssetCardProps {
  /**
   * Serves as the React key, so it must be unique within the section.
   */
  id: string
  generation?: ImageGenerationData | null
  outdated?: OutdatedPicture | undefined
  /** Whether any card of the collection is selected. */
  selectionActive?: boolean
  /** Adds the asset to the canvas. */
  onReference?: () => void
  /** Puts something around the card, such as its context menu. */
  wrap?: (card: ReactElement) => ReactNode
}

/**
 * The card for adding appears only when both `addLabel` and `onAdd` are given; `emptyLabel` is
 * shown beside it when there are no items.
 */
export interface AssetCollectionSectionProps {
  title: string
  subtitle?: string
  kind?: WorldAssetKind
  icon?: ReactNode
  items: readonly AssetCollectionItem[]
  addLabel?: string
  emptyLabel?: string
  disabled?: boolean
  headerVariant?: 'default' | 'compact'
  onAdd?: () => void
}

/**
 * Spread over an item when the collection is disabled. The keys must be present with `undefined`,
 * since that is what overrides the item's handlers. Without them the picture is no longer a button
 * and the title becomes plain text.
 */
const UNRESPONSIVE = {
  onClick: undefined,
  onSelect: undefined,
  onDoubleClick: undefined,
  onImageClick: undefined,
  onRenameTitle: undefined,
  onToggle: undefined,
}

/** The assets of one kind under their heading. */
export function AssetCollectionSection(props: AssetCollectionSectionProps) {
  const { title, subtitle, kind, items, addLabel, emptyLabel, disabled = false, headerVariant = 'default', onAdd } = props
  // The compact header has no icon by kind, but an `icon` given by the host is shown in either
  // variant.
  const KindIcon = kind && headerVariant === 'default' && ASSET_KIND_ICONS[kind]
  return (
    <section aria-label={title} className="grid gap-3">
      <header>
        <h2 className={classNames('flex items-center gap-2 font-semibold', headerVariant === 'default' && 'text-base')}>
          {props.icon ?? (KindIcon && <KindIcon size={16} className="text-fg-muted" />)}
          {title}
        </h2>
        {subtitle && <p className="mt-0.5 text-xs text-fg-muted">{subtitle}</p>}
      </header>
      {items.length === 0 && emptyLabel && <p className="rounded-lg bg-card2 px-4 py-3 text-xs text-fg-muted">{emptyLabel}</p>}
      <div className={collectionGridClassName}>
        {items.map((item) => (
          <AssetCollectionCard key={item.id} item={item} disabled={disabled} />
        ))}
        {addLabel && onAdd && <CollectionCreateCard shape="media" label={addLabel} disabled={disabled} onClick={() => onAdd()} />}
      </div>
    </section>
  )
}

/** A card with its generation, its check box and its way to the canvas. */
export function AssetCollectionCard({ item, disabled = false }: { item: AssetCollectionItem; disabled?: boolean }) {
  const { t } = useI18n()
  const { generation, imageUrl, selectionActive = false, onToggle, onReference } = item
  // A run in progress covers the old picture. Once it has ended, a picture stays in view, and only
  // a card without one goes on showing the run's state, such as its failure.
  const showsRun = generation && (isGenerationRunning(generation) || (!imageUrl && generation.status !== 'idle'))
  // Covers the other half of failure: where there is a picture, the error lies over it as a
  // notice. A failed run with no `imageUrl` is shown by the task media instead, so the two don't
  // appear together.
  const failure =
    generation?.status === 'failed' && imageUrl && localizeGenerationError(generation.generationError, generation.generationErrorCode, t)
  // The order of the props matters: the item first, then the cleared handlers, then the slots
  // decided here. Where the item can be toggled, the check box takes the place of its own
  // `imageOverlay`. While a selection is active the canvas button gives way to `item.action`, as
  // the choice then concerns several cards.
  const card = (
    <WorldAssetCard
      {...item}
      {...(disabled && UNRESPONSIVE)}
      description={undefined}
      imageContent={showsRun ? <ImageGenerationTaskMedia data={generation} alt={item.title} sourceDetail="thumbnail" /> : item.imageContent}
      imageOverlay={
        <>
          {failure && <CardNoticeOverlay tone="danger" summary={failure} />}
          {onToggle ? (
            <CollectionSelectionCheckbox
              selected={item.selected === true}
              label={t('worlds.selection.toggle')}
              {...{ selectionActive, disabled, onToggle }}
            />
          ) : (
            item.imageOverlay
          )}
        </>
      }
      metadata={
        item.outdated ? (
          <>
            <OutdatedPictureWarning reason={item.outdated} />
            {item.metadata}
          </>
        ) : (
          item.metadata
        )
      }
      action={onReference && !selectionActive ? <AddToCanvasButton onClick={onReference} /> : item.action}
    />
  )
  // The outer element keeps one grid cell for the card, whatever `wrap` returns.
  return item.wrap ? <div>{item.wrap(card)}</div> : card
}

function OutdatedPictureWarning({ reason }: { reason: OutdatedPicture }) {
  // The reason itself is the last part of the text's key, so a new reason needs a text of the same
  // name.
  const label = useI18n().t(`canvas.scriptDialog.assets.${reason}`)
  return (
    <WithTooltip tooltip={label} side="top">
      <TriangleAlert role="img" aria-label={label} size={13} className="flex-none text-fg-warn" />
    </WithTooltip>
  )
}

function AddToCanvasButton({ onClick }: { onClick: () => void }) {
  const label = useI18n().t('worlds.actions.addToCanvas')
  return (
    <WithTooltip tooltip={label} side="top">
      <Button
        type="button"
        variant="secondary"
        size="iconSm"
        aria-label={label}
        className={hoverRevealClassName}
        onClick={(event) => {
          // The card already passes over clicks on a button inside it; stopping the event also
          // keeps it from handlers around the card.
          event.stopPropagation()
          onClick()
        }}
      >
        <Link2 />
      </Button>
    </WithTooltip>
  )
}
