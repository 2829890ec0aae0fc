/*
 * Builds the menu for the empty space of the browser from two lists of actions. The first goes
 * into a submenu and starts something new, one entry for each asset kind and one for a draft; the
 * second acts on the selection or shows the world's folder. Both are rebuilt on each render from
 * the settings, so what is disabled or left out follows their state.
 */
import { Folder, Leaf, Plus, SquareCheck, X } from 'lucide-react'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { ASSET_KIND_ICONS, assetNamespace } from '../../asset-controls'
import {
  ContextMenuContent,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
} from '../../foundation/overlays'
import { type EntityAction, EntityMenuItems } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { fileManagerRevealLabel } from '../../library/reveal-local-file'
import type { BrowserSettings } from './browser-item'

/** For a right click between the assets. */
export function BackgroundMenu({ settings, onUploadDraft }: { settings: BrowserSettings; onUploadDraft: () => void }) {
  const { t } = useI18n()
  const { selection, folder, openEditor } = settings
  const creations: EntityAction[] = [
    ...WORLD_ASSET_KINDS.map((kind) => ({
      id: kind,
      label: t(`worlds.${assetNamespace(kind)}.title`),
      icon: ASSET_KIND_ICONS[kind],
      // A null id asks the editor for a new asset of this kind, as the create entry in the grid
      // does.
      onSelect: () => openEditor({ kind, id: null }),
    })),
    { id: 'draft', label: t('worlds.drafts.title'), icon: Leaf, disabled: folder.uploadingDraft, onSelect: onUploadDraft },
  ]
  // Clearing is left out, not greyed out, while no selection is active.
  const others: EntityAction[] = [
    { id: 'all', label: t('worlds.selection.selectAll'), icon: SquareCheck, onSelect: selection.selectAll },
    ...(selection.active ? [{ id: 'clear', label: t('worlds.selection.clear'), icon: X, onSelect: selection.clear }] : []),
    { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, separatorBefore: true, onSelect: () => folder.revealWorld() },
  ]
  return (
    <ContextMenuContent className="min-w-44">
      <ContextMenuSub>
        <ContextMenuSubTrigger>
          <Plus size={16} />
          {t('common.actions.new')}
        </ContextMenuSubTrigger>
        <ContextMenuSubContent>
          <EntityMenuItems contextMenu actions={creations} />
        </ContextMenuSubContent>
      </ContextMenuSub>
      <ContextMenuSeparator />
      <EntityMenuItems contextMenu actions={others} />
    </ContextMenuContent>
  )
}
