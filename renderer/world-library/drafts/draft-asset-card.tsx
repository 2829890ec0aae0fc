import { ArrowUp, Leaf, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { DraftAsset } from '#schema/records/draft-asset'
import { worldAssetKindToGeneratedImageTargetKind } from '#schema/records/canonical-image-role'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import { ASSET_KIND_ICONS, assetNamespace, WorldAssetCard } from '../../asset-controls'
import { Button, classNames } from '../../foundation/controls'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
  WithTooltip,
} from '../../foundation/overlays'
import { CollectionSelectionCheckbox, hoverRevealClassName } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { usePromoteDraftAssetMutation, useUpdateDraftAssetMutation } from '../../library/worlds/world-asset-mutations'
import type { SelectableItem } from '../browser/browser-row'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useFailureToast } from '../use-failure-toast'
import type { RenameDraft } from '../use-folder-actions'
import { draftAssetTitle, visibleWorldDraftImageUrl } from './draft-assets'

/** What all drafts of a list are shown with. */
export interface DraftHandling {
  /** The world that a draft can become an asset of. */
  worldId: string | null
  validateTitle: (draft: DraftAsset, name: string) => boolean
  onInvalidTitle: () => void
  onRenameDraft: RenameDraft
}

interface DraftAssetCardProps extends DraftHandling {
  draft: DraftAsset
  presentation?: 'card' | 'detail'
  item?: SelectableItem
}

export function DraftAssetCard({ draft, worldId, presentation = 'card', item, ...naming }: DraftAssetCardProps) {
  const { t } = useI18n()
  const compact = presentation === 'card'
  return (
    <WorldAssetCard
      {...item}
      presentation={presentation}
      title={draftAssetTitle(draft, t)}
      description={compact ? undefined : (draft.prompt ?? undefined)}
      imageUrl={visibleWorldDraftImageUrl(draft)}
      imageFallback={<Leaf />}
      imageOverlay={
        item && (
          <CollectionSelectionCheckbox
            selected={item.selected}
            selectionActive={item.selectionActive}
            label={t('worlds.selection.toggle')}
            onToggle={item.onToggle}
          />
        )
      }
      validateTitle={(name) => naming.validateTitle(draft, name)}
      onInvalidTitle={naming.onInvalidTitle}
      onRenameTitle={(name) => naming.onRenameDraft(draft, name)}
      action={
        // Clicks in its menu and its question would rise to the card.
        <div className={classNames('flex gap-1', compact && hoverRevealClassName)} onClick={(event) => event.stopPropagation()}>
          {worldId && <DraftAssetPromoteAction draft={draft} worldId={worldId} compact={compact} />}
          <DraftAssetRemoveAction draft={draft} compact={compact} />
        </div>
      }
    />
  )
}

interface DraftActionProps {
  draft: DraftAsset
  /** A card has no room for words beside its name. */
  compact: boolean
}

function DraftAssetPromoteAction({ draft, worldId, compact }: DraftActionProps & { worldId: string }) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const promotion = usePromoteDraftAssetMutation()
  const label = t('worlds.drafts.promote')
  const promote = (kind: WorldAssetKind) =>
    promotion
      .mutateAsync({ draftAssetId: draft.id, worldId, targetKind: worldAssetKindToGeneratedImageTargetKind(kind) })
      .catch(tellFailure)
  return (
    <DropdownMenu modal={false}>
      <WithTooltip tooltip={compact ? label : undefined}>
        <DropdownMenuTrigger asChild>
          <Button type="button" variant="secondary" size={compact ? 'iconSm' : 'sm'} aria-label={label} loading={promotion.isPending}>
            {!promotion.isPending && <ArrowUp size={14} />}
            {!compact && label}
          </Button>
        </DropdownMenuTrigger>
      </WithTooltip>
      <DropdownMenuContent align="end">
        <DropdownMenuLabel>{t('worlds.drafts.promoteInto')}</DropdownMenuLabel>
        {WORLD_ASSET_KINDS.map((kind) => {
          const Icon = ASSET_KIND_ICONS[kind]
          return (
            <DropdownMenuItem key={kind} disabled={promotion.isPending} onSelect={() => void promote(kind)}>
              <Icon size={16} />
              {t(`worlds.${assetNamespace(kind)}.title`)}
            </DropdownMenuItem>
          )
        })}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function DraftAssetRemoveAction({ draft, compact }: DraftActionProps) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const removal = useUpdateDraftAssetMutation()
  const [asking, setAsking] = useState(false)
  const label = t('worlds.drafts.remove')
  const remove = () =>
    removal.mutateAsync({ draftAssetId: draft.id, patch: { status: 'dismissed' } }).then(() => setAsking(false), tellFailure)
  return (
    <>
      <WithTooltip tooltip={compact ? label : undefined}>
        <Button type="button" variant="plain" size={compact ? 'iconSm' : 'sm'} aria-label={label} onClick={() => setAsking(true)}>
          <Trash2 size={14} />
          {!compact && label}
        </Button>
      </WithTooltip>
      <Confirmation
        open={asking}
        title={t('worlds.drafts.removeTitle')}
        description={t('worlds.drafts.removeDescription')}
        action={label}
        variant="danger"
        busy={removal.isPending}
        onConfirm={() => void remove()}
        onClose={() => setAsking(false)}
      />
    </>
  )
}
