/*
 * Lists the entities of a source world as selectable cards, grouped by kind. It holds no selection
 * of its own: `chosen` comes from the parent, and a click reports the entity back through
 * `onChoose` or `onUnchoose`. The preview for a card is worked out from the same sorted
 * attachments that the import copies.
 */
import { Image } from 'lucide-react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { visibleStoredImageUrl } from '#schema/canvas/visible-images'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import {
  type AssetAttachmentRecord,
  type CharacterRecord,
  type SceneRecord,
  WORLD_ASSET_KINDS,
  type WorldBundle,
} from '#schema/records/world'
import { MediaThumbnail } from '../../foundation/media'
import {
  collectionGridClassName,
  collectionImageClassName,
  CollectionSelectionCheckbox,
  CutText,
  LibraryEntityCard,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { contentOfKind, sortedAttachments } from './import-world-entities'

interface SourceEntitiesProps {
  bundle: WorldBundle
  chosen: readonly WorldAssetSelection[]
  disabled: boolean
  onChoose: (asset: WorldAssetSelection) => void
  onUnchoose: (asset: WorldAssetSelection) => void
}

/** What can be copied from a world, by kind. */
export function SourceEntities({ bundle, chosen, disabled, onChoose, onUnchoose }: SourceEntitiesProps) {
  const { t } = useI18n()
  // A set makes the lookup per card cheap; entities are matched by id alone, whatever their kind.
  const chosenIds = new Set(chosen.map(({ entityId }) => entityId))
  return WORLD_ASSET_KINDS.map((kind) => {
    const { entities, attachments } = contentOfKind(bundle, kind)
    // Archived entities are left out here as well as deleted ones, and the number in the heading
    // counts what remains.
    const listed = entities.filter(({ status }) => status !== 'deleted' && status !== 'archived')
    // A kind with nothing to show gets no heading either.
    if (listed.length === 0) return null
    return (
      <section key={kind} className="grid gap-2">
        <h3 className="font-semibold tabular-nums">{`${t(`worlds.import.${kind}s`)} · ${listed.length}`}</h3>
        <div className={collectionGridClassName}>
          {listed.map((entity) => {
            const isChosen = chosenIds.has(entity.id)
            // Shared by the card and its checkbox, so both act the same. The direction follows
            // from `isChosen` at the time of drawing.
            const toggle = () => (isChosen ? onUnchoose : onChoose)({ kind, entityId: entity.id })
            const src = findPreviewUrl(entity, attachments)
            return (
              <LibraryEntityCard
                key={entity.id}
                ariaLabel={entity.name}
                ariaPressed={isChosen}
                selected={isChosen}
                disabled={disabled}
                preview={
                  src ? (
                    <MediaThumbnail kind="image" alt="" src={src} className="size-full" imageClassName={collectionImageClassName} />
                  ) : (
                    <Image className="text-fg-muted" />
                  )
                }
                previewOverlay={
                  <CollectionSelectionCheckbox
                    selected={isChosen}
                    selectionActive
                    disabled={disabled}
                    label={t('worlds.selection.toggle')}
                    onToggle={toggle}
                  />
                }
                onClick={toggle}
              >
                <CutText className="text-base font-semibold text-fg">{entity.name}</CutText>
              </LibraryEntityCard>
            )
          })}
        </div>
      </section>
    )
  })
}

function findPreviewUrl(entity: CharacterRecord | SceneRecord, attachments: readonly AssetAttachmentRecord[]): string | null {
  // False for scenes and props, and falsy for a character without a primary sheet.
  const sheet = 'dna' in entity && entity.primarySheetBlobHash
  // The list runs from oldest to newest and is searched from its end for the first visible URL.
  // With A and B visible and a newest C that has no visible URL, the result is B.
  const newest = sortedAttachments(attachments, entity.id).map(visibleStoredImageUrl).findLast(Boolean)
  // The character sheet is used only when no attachment can be shown. Null makes the card fall
  // back to the icon.
  return newest ?? (sheet ? createTovanAssetUrl(sheet) : null)
}
