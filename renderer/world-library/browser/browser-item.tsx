import { Folder, Leaf, Link, Pencil, Plus, Trash2 } from 'lucide-react'
import { type DragEvent, memo } from 'react'
import { trimEntityName } from '#schema/entity-names'
import type { DraftAsset } from '#schema/records/draft-asset'
import { type AssetCard, findDuplicateWorldAsset } from '#schema/workflows/world-assets/index'
import { type CurrentStyle, isWorldAssetGenerationStyleStale } from '#schema/worlds/style-snapshot'
import { ASSET_KIND_ICONS, AssetCollectionCard, CharacterVoiceSummary } from '../../asset-controls'
import { Button, Spinner, ViewfinderCorners } from '../../foundation/controls'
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

/** Scrolling changes neither prop, so that only the cards which come into sight are drawn. */
export const BrowserItem = memo(function BrowserItem({ entry, settings }: { entry: BrowserEntry; settings: BrowserSettings }) {
  const { t } = useI18n()
  const isList = settings.view === 'list'
  switch (entry.type) {
    case 'asset':
      return <AssetItem asset={entry.asset} selectionId={entry.key} settings={settings} />
    case 'draft': {
      const { draft } = entry
      const item = selectable(entry.key, draft.id, settings, () => settings.openDraft(draft))
      if (!isList) return <DraftAssetCard {...settings.drafts} draft={draft} item={item} />
      const imageUrl = visibleWorldDraftImageUrl(draft)
      return (
        <BrowserRow {...item} title={draftAssetTitle(draft, t)} imageUrl={imageUrl} icon={Leaf} current={draft.id === settings.openId} />
      )
    }
    case 'create': {
      const create = () => settings.openEditor({ kind: entry.kind, id: null })
      if (!isList) return <CollectionCreateCard shape="media" label={t('common.actions.new')} onClick={create} />
      return (
        <Button type="button" variant="ghostSecondary" className="self-center justify-self-start" iconLeft={<Plus />} onClick={create}>
          {t('common.actions.new')}
        </Button>
      )
    }
    case 'no-drafts':
      return <p className="text-fg-muted">{t('worlds.drafts.empty')}</p>
  }
})

function AssetItem({ asset, selectionId, settings }: { asset: AssetCard; selectionId: string; settings: BrowserSettings }) {
  const { t } = useI18n()
  const { content, selection, addToCanvas } = settings
  const Icon = ASSET_KIND_ICONS[asset.kind]
  const isGenerating = selection.isGenerating(asset)
  const item = selectable(selectionId, asset.id, settings, () => settings.openEditor({ kind: asset.kind, id: asset.id }))
  const shown = {
    ...item,
    title: asset.name,
    imageUrl: asset.previewUrl,
    onDragStart: ({ dataTransfer }: DragEvent) => writeWorldAssetDragData(dataTransfer, asset.dragData),
  }
  return (
    <EntityContextMenu actions={assetMenu(asset, item.onClick, settings, t)} onContextSelect={() => selection.selectForMenu(selectionId)}>
      {settings.view === 'list' ? (
        <BrowserRow {...shown} icon={Icon} current={asset.id === settings.openId} status={isGenerating && <Spinner />} />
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
            generation: content.generationById[asset.id],
            staleStyle: isWorldAssetGenerationStyleStale(asset.dragData.generationSource, settings.currentStyle),
            metadata: asset.kind === 'character' && <CharacterVoiceSummary value={asset.entity.voiceProfile} compact />,
            titleEditable: !isGenerating,
            validateTitle: (name) => trimEntityName(name) !== '' && !findDuplicateWorldAsset(content.groups, name, asset.id),
            onInvalidTitle: settings.drafts.onInvalidTitle,
            onRenameTitle: (name) => settings.folder.renameAsset(asset, name),
            onReference: addToCanvas && (() => addToCanvas([asset])),
          }}
        />
      )}
    </EntityContextMenu>
  )
}

function selectable(selectionId: string, id: string, { selection, openId }: BrowserSettings, open: () => void): SelectableItem {
  const onClick = () => {
    if (id !== openId) open()
  }
  return {
    selectionId,
    selected: selection.ids.has(selectionId),
    selectionActive: selection.active,
    onSelect: (click) => selection.activate(selectionId, click, onClick),
    onToggle: () => selection.toggle(selectionId),
    onClick,
  }
}

function assetMenu(asset: AssetCard, open: () => void, settings: BrowserSettings, t: Translate): EntityAction[] {
  const { selection, deletion, folder, addToCanvas } = settings
  const isAmongSeveral = selection.isAmongSeveral(asset)
  const toCanvas = addToCanvas && {
    id: 'canvas',
    label: t('worlds.actions.addToCanvas'),
    icon: Link,
    disabled: selection.exceedsLimit || (isAmongSeveral && selection.drafts.length > 0),
    onSelect: () => addToCanvas(isAmongSeveral ? selection.assets : [asset]),
  }
  return [
    { id: 'edit', label: t('common.actions.edit'), icon: Pencil, onSelect: open },
    ...(toCanvas ? [toCanvas] : []),
    { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, onSelect: () => folder.revealWorld(asset) },
    {
      id: 'delete',
      label: t('common.actions.delete'),
      icon: Trash2,
      destructive: true,
      disabled: deletion.busy || selection.isGenerating(asset) || (isAmongSeveral && selection.deletionBlocked),
      onSelect: () => deletion.deleteContextAssets(asset),
    },
  ]
}
