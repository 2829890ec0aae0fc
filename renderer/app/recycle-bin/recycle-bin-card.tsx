/*
 * Draws one deleted item, either as a card or as a row of the list. Both shapes are fed from the
 * same pieces, prepared once: the texts, the menu, the checkbox and the shared properties of the
 * entity. The component holds no selection and removes nothing itself; clicks, toggles and menu
 * choices go out through the callbacks, and the parent decides which items they concern.
 */
import { Folder, Trash2, Undo2 } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { Badge } from '../../foundation/controls'
import {
  CollectionSelectionCheckbox,
  CutText,
  type EntityAction,
  EntityMoreMenu,
  LibraryEntityCard,
  LibraryEntityRow,
  recycleBinListColumnTemplate,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { describeWorkspace, WorkspaceLine } from '../../library/collections/workspace-marker'
import { fileManagerRevealLabel } from '../../library/reveal-local-file'
import { RecycleCardPreview } from './recycle-card-preview'
import { scopeName } from './scope-name'

export interface RecycleBinCardProps {
  item: RecycleBinItem
  viewMode: LibraryViewMode
  selected: boolean
  /** Anything is selected. */
  selectionActive: boolean
  disabled: boolean
  onClick: (event: MouseEvent) => void
  onToggle: () => void
  /** The item's menu opens. */
  onMenu: () => void
  onRestore: () => void
  onReveal: () => void
  onRemove: () => void
}

export function RecycleBinCard({ item, viewMode, selected, selectionActive, disabled, ...props }: RecycleBinCardProps) {
  const { t, locale } = useI18n()
  const { displayName } = item
  // The line for the workspace keeps the look that describeWorkspace gives, but its name is
  // replaced by that of the item's own scope.
  const marker = { ...describeWorkspace(item.scope === 'personal', t), name: scopeName(item, t) }
  // Says where the item came from. Without the name of a parent, the kind of the item stands in
  // its place.
  const origin = item.parentName ?? t(`recycleBin.kinds.${item.kind}`)
  // Date.parse gives NaN for a text it can't read, and formatting NaN would throw a RangeError and
  // take the list down with it. Such an item reads as deleted on an unknown date instead.
  const time = Date.parse(item.deletedAt)
  const deletedAt = Number.isNaN(time)
    ? t('recycleBin.unknownDate')
    : new Intl.DateTimeFormat(toIntlLocale(locale), { dateStyle: 'medium', timeStyle: 'short', hourCycle: 'h23' }).format(time)

  // One list for both the button's menu and the context menu, so that the two offer the same.
  // `disabled` reaches each action and not just the card, as a menu may already be open when work
  // begins.
  const actions: EntityAction[] = [
    { id: 'restore', label: t('recycleBin.actions.restore'), icon: Undo2, disabled, onSelect: props.onRestore },
    { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, disabled, onSelect: props.onReveal },
    { id: 'remove', label: t('recycleBin.actions.remove'), icon: Trash2, disabled, destructive: true, onSelect: props.onRemove },
  ]
  // The capture phase runs onMenu before the trigger inside sees the press, so the selection is
  // settled by the time the menu opens. The wrapper has `contents` as its display and adds no box
  // to the layout around it.
  const menu = (
    <span className="contents" onPointerDownCapture={props.onMenu}>
      <EntityMoreMenu actions={actions} label={`${t('recycleBin.actions.more')} · ${displayName}`} triggerSize="iconSm" />
    </span>
  )
  // A function because the placement differs: over the preview on a card, in a leading column of a
  // row.
  const checkbox = (placement: 'overlay' | 'inline') => (
    <CollectionSelectionCheckbox
      selected={selected}
      selectionActive={selectionActive}
      disabled={disabled}
      label={displayName}
      placement={placement}
      onToggle={props.onToggle}
    />
  )
  // The pressed state is left undefined while nothing is selected, so the item is announced as a
  // plain button; once a selection exists, it reads as a toggle that is on or off.
  const entity = {
    ariaLabel: displayName,
    selected,
    ariaPressed: selectionActive ? selected : undefined,
    disabled,
    selectionId: item.id,
    contextActions: actions,
    onContextSelect: props.onMenu,
    onClick: props.onClick,
  }

  if (viewMode === 'cards') {
    return (
      <LibraryEntityCard {...entity} preview={<RecycleCardPreview item={item} framed />} previewOverlay={checkbox('overlay')}>
        <div className="flex h-6 items-center gap-1">
          <CutText className="flex-1 font-semibold">{displayName}</CutText>
          {menu}
        </div>
        <div className="flex justify-between gap-2">
          <CutText className="text-xs leading-tight text-fg-muted">{origin}</CutText>
          <WorkspaceLine marker={marker} onClick={props.onClick} className="leading-tight" />
        </div>
        <CutText className="text-xs leading-tight text-fg-muted tabular-nums">{deletedAt}</CutText>
      </LibraryEntityCard>
    )
  }
  // The children follow the order of the column template, which the list's header shares: name
  // with origin, workspace, date, menu. Moving one here means moving its heading there too.
  return (
    <LibraryEntityRow
      {...entity}
      leading={checkbox('inline')}
      preview={<RecycleCardPreview item={item} />}
      columnTemplate={recycleBinListColumnTemplate}
    >
      <div className="min-w-0">
        <CutText className="font-semibold text-fg">{displayName}</CutText>
        <CutText className="text-xs text-fg-muted">{origin}</CutText>
      </div>
      <Badge className="max-w-full justify-self-center">
        <WorkspaceLine marker={marker} onClick={props.onClick} />
      </Badge>
      <CutText>{deletedAt}</CutText>
      {menu}
    </LibraryEntityRow>
  )
}
