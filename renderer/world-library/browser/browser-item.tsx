/*
 * Turns an entry of the browser into a card or a list row, with its clicks, menu, drag and
 * renaming. `BrowserItem` picks by entry type and view; for an asset it boils the settings down to
 * the few values that concern it and passes them to the memoised `AssetItem`. An asset's handlers
 * read the settings through the `latest` ref when they run, because the item may not have been
 * drawn since the settings changed. Code added to these handlers must do the same, or it acts on
 * an old selection.
 */
import { Folder, Leaf, Link, Pencil, Plus, Trash2 } from 'lucide-react'
import { type DragEvent, memo, type RefObject } from 'react'
import { trimEntityName } from '#schema/entity-names'
import type { DraftAsset } from '#schema/records/draft-asset'
import { type AssetCard, findDuplicateWorldAsset } from '#interface-rules/world-assets/index'
import { findOutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import type { CurrentStyle } from '#schema/worlds/style-snapshot'
import { ASSET_KIND_ICONS, AssetCollectionCard, CharacterVoiceSummary } from '../../asset-controls'
import { Button, Skeleton, Spinner, ViewfinderCorners } from '../../foundation/controls'
import { CollectionCreateCard, type EntityAction, EntityContextMenu } from '../../foundation/page-chrome'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { fileManagerRevealLabel } from '../../library/reveal-local-file'
import { writeWorldAssetDragData } from '../../library/worlds/world-asset-drag'
import { DraftAssetCard, type DraftHandling } from '../drafts/draft-asset-card'
import { draftAssetTitle, visibleWorldDraftImageUrl } from '../drafts/draft-assets'
import type { EditorTarget } from '../editor/use-editor-session'
import type { FolderActions } from '../use-folder-actions'
import type { WorldContent } from '../use-world-content'
import type { BrowserEntry } from './browser-entries'
import { BrowserRow, type SelectableItem } from './browser-row'
import type { AssetSelection } from './use-asset-selection'
import type { BatchDeletion } from './use-batch-deletion'

/** What everything in the browser is shown with. */
export interface BrowserSettings {
  view: LibraryViewMode
  content: WorldContent
  currentStyle: CurrentStyle | undefined
  /** Of the asset or draft that is open. */
  openId: string | null
  selection: AssetSelection
  deletion: BatchDeletion
  folder: FolderActions
  drafts: DraftHandling
  openEditor: (target: EditorTarget) => void
  openDraft: (draft: DraftAsset) => void
  /** Only beside a canvas. */
  addToCanvas: ((assets: readonly AssetCard[]) => void) | undefined
}

interface BrowserItemProps {
  entry: BrowserEntry
  settings: BrowserSettings
  latest: LatestSettings
}

/** The settings for a handler, which is kept for longer than they hold. */
type LatestSettings = RefObject<BrowserSettings>

/** Scrolling changes none of the props, so that only the cards which come into sight are drawn. */
export const BrowserItem = memo(function BrowserItem({ entry, settings, latest }: BrowserItemProps) {
  const { t } = useI18n()
  const { selection } = settings
  const isList = settings.view === 'list'
  // Reduced to plain values for this one entry: when another entry is selected, `selected` stays
  // false here and gives the memoised item no reason to draw.
  const marks = { selectionId: entry.key, selected: selection.ids.has(entry.key), selectionActive: selection.active }
  switch (entry.type) {
    case 'asset':
      // The look is spread into separate props because memo compares them one by one; a fresh
      // object in a single prop would differ on each render.
      return <AssetItem {...marks} {...readAssetLook(entry.asset, settings)} asset={entry.asset} isList={isList} latest={latest} />
    case 'draft': {
      const { draft } = entry
      // `draft.id` is compared with the open id, while the selection goes by `entry.key`. The two
      // are not interchangeable.
      const item = selectable(marks, draft.id, latest, () => settings.openDraft(draft))
      if (!isList) return <DraftAssetCard {...settings.drafts} draft={draft} item={item} />
      const imageUrl = visibleWorldDraftImageUrl(draft)
      return (
        <BrowserRow {...item} title={draftAssetTitle(draft, t)} imageUrl={imageUrl} icon={Leaf} current={draft.id === settings.openId} />
      )
    }
    case 'create': {
      // A null id stands for an asset that does not exist yet.
      const create = () => settings.openEditor({ kind: entry.kind, id: null })
      if (!isList) return <CollectionCreateCard shape="media" label={t('common.actions.new')} onClick={create} />
      return (
        <Button type="button" variant="ghostSecondary" className="self-center justify-self-start" iconLeft={<Plus />} onClick={create}>
          {t('common.actions.new')}
        </Button>
      )
    }
    case 'no-drafts':
      // The placeholder entry also stands in while drafts are loading, so the text that there are
      // none waits until that is over.
      return entry.loading ? <Skeleton className="size-full" /> : <p className="text-fg-muted">{t('worlds.drafts.empty')}</p>
  }
})

type SelectionMarks = Pick<SelectableItem, 'selectionId' | 'selected' | 'selectionActive'>
type AssetItemProps = SelectionMarks & ReturnType<typeof readAssetLook> & { asset: AssetCard; isList: boolean; latest: LatestSettings }

/** All that the settings mean for one asset. While that stays the same, a search or the progress of another leaves it alone. */
function readAssetLook(asset: AssetCard, { content, currentStyle, openId, selection, deletion, addToCanvas }: BrowserSettings) {
  // The menu of an asset within a multiple selection acts on that selection, so the selection's
  // state counts for it. With two assets and a draft selected, adding to the canvas is disabled on
  // both assets, while an asset outside the selection is not held back by the draft. An exceeded
  // limit disables it in either case.
  const isAmongSeveral = selection.isAmongSeveral(asset)
  const isGenerating = selection.isGenerating(asset)
  return {
    generation: content.generationById[asset.id],
    isGenerating,
    isOpen: asset.id === openId,
    outdated: findOutdatedPicture({ entityId: asset.id, generationSource: asset.dragData.generationSource }, currentStyle, content.bundle),
    hasCanvas: addToCanvas !== undefined,
    canvasDisabled: selection.exceedsLimit || (isAmongSeveral && selection.drafts.length > 0),
    deleteDisabled: deletion.busy || isGenerating || (isAmongSeveral && selection.deletionBlocked),
  }
}

/**
 * Draws again only when one of its flat props differs or the language hook asks for it. `latest`
 * is the same ref object throughout and never counts as a change.
 */
const AssetItem = memo(function AssetItem(props: AssetItemProps) {
  const { t } = useI18n()
  const { asset, selectionId, isGenerating, latest } = props
  const Icon = ASSET_KIND_ICONS[asset.kind]
  // The editor is looked up at the click, not at the render, since this closure can be older than
  // the current settings.
  const item = selectable(props, asset.id, latest, () => latest.current.openEditor({ kind: asset.kind, id: asset.id }))
  const shown = {
    ...item,
    title: asset.name,
    imageUrl: asset.previewUrl,
    // Written when the drag sets out. A list row becomes draggable by having this handler, whereas
    // the card is also given `draggable`.
    onDragStart: ({ dataTransfer }: DragEvent) => writeWorldAssetDragData(dataTransfer, asset.dragData),
  }
  // A right click first tells the selection which entry it met. The actions read the selection
  // when one is chosen, not when the menu is built.
  return (
    <EntityContextMenu
      actions={assetMenu(props, item.onClick, t)}
      onContextSelect={() => latest.current.selection.selectForMenu(selectionId)}
    >
      {props.isList ? (
        <BrowserRow {...shown} icon={Icon} current={props.isOpen} status={isGenerating && <Spinner />} />
      ) : (
        <AssetCollectionCard
          item={{
            ...shown,
            id: asset.id,
            draggable: true,
            imageFallback: (
              <>
                <ViewfinderCorners />
                <Icon className="text-fg-muted" />
              </>
            ),
            generation: props.generation,
            outdated: props.outdated,
            metadata:
              asset.kind === 'character' ? (
                <CharacterVoiceSummary value={asset.entity.voiceProfile} compact />
              ) : (
                asset.description && <span className="truncate">{asset.description}</span>
              ),
            titleEditable: !isGenerating,
            // A name that trims to nothing, such as three spaces, is turned down, and so is one
            // for which a duplicate is found in the groups as they are at that moment.
            validateTitle: (name) => trimEntityName(name) !== '' && !findDuplicateWorldAsset(latest.current.content.groups, name, asset.id),
            onInvalidTitle: () => latest.current.drafts.onInvalidTitle(),
            // Looked up when the name is confirmed, which can be many renders after the editing
            // began.
            onRenameTitle: (name) => latest.current.folder.renameAsset(asset, name),
            onReference: props.hasCanvas ? () => latest.current.addToCanvas?.([asset]) : undefined,
          }}
        />
      )}
    </EntityContextMenu>
  )
})

/**
 * Makes the handlers that cards and rows share. The marks are values of this render, but the
 * handlers go through `latest`, so they still meet the current selection when the item itself was
 * not drawn again.
 */
function selectable(
  { selectionId, selected, selectionActive }: SelectionMarks,
  id: string,
  latest: LatestSettings,
  open: () => void,
): SelectableItem {
  const onClick = () => {
    // A click on what is open already does nothing. The open id is read at the click, so it holds
    // for items that were drawn before something else was opened.
    if (id !== latest.current.openId) open()
  }
  return {
    selectionId,
    selected,
    selectionActive,
    // The selection receives the click together with `onClick`, so whether it opens the item or
    // changes the selection is not decided here.
    onSelect: (click) => latest.current.selection.activate(selectionId, click, onClick),
    onToggle: () => latest.current.selection.toggle(selectionId),
    onClick,
  }
}

/**
 * `open` is the item's own `onClick`, so editing an asset that is already open does nothing here
 * either.
 */
function assetMenu(
  { asset, hasCanvas, canvasDisabled, deleteDisabled, latest }: AssetItemProps,
  open: () => void,
  t: Translate,
): EntityAction[] {
  // Whether one asset or several are meant is settled when the action is chosen: with three assets
  // selected, this one among them, all three are added; from an asset outside the selection, just
  // that one.
  function addToCanvas() {
    const { selection } = latest.current
    latest.current.addToCanvas?.(selection.isAmongSeveral(asset) ? selection.assets : [asset])
  }
  const toCanvas = { id: 'canvas', label: t('worlds.actions.addToCanvas'), icon: Link, disabled: canvasDisabled, onSelect: addToCanvas }
  // Without a canvas the entry is missing; with one it stays in place and can be disabled.
  return [
    { id: 'edit', label: t('common.actions.edit'), icon: Pencil, onSelect: open },
    ...(hasCanvas ? [toCanvas] : []),
    { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, onSelect: () => latest.current.folder.revealWorld(asset) },
    {
      id: 'delete',
      label: t('common.actions.delete'),
      icon: Trash2,
      destructive: true,
      disabled: deleteDisabled,
      // Only the clicked asset is passed on; widening it to the selection is left to the deletion.
      onSelect: () => latest.current.deletion.deleteContextAssets(asset),
    },
  ]
}
