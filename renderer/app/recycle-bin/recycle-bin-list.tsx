/*
 * Lays out the bin's groups as cards or rows and connects them to the selection, the menus and the
 * requests for restoring and removing. The bin passed in owns the items, the selection and the
 * busy state; this component turns gestures into calls on it, and the next render shows the
 * outcome. The geometry comes from the windowed collection, which says which rows to draw and also
 * gives the marquee the places of items. While the bin is busy, the surface, the checkboxes and
 * the actions are disabled together.
 */
import { useState } from 'react'
import type { RecycleBinItem, WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import { Checkbox } from '../../foundation/controls'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../foundation/overlays'
import { COLLECTION_CARDS, type EntityAction, EntityMenuItems, recycleBinListColumnTemplate } from '../../foundation/page-chrome'
import { getCollectionContextSelection, MarqueeSelectionSurface } from '../../foundation/selection'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { localStore } from '../../library/local-store'
import { fileManagerRevealLabel, revealLocalFile } from '../../library/reveal-local-file'
import { type CollectionRow } from '../../library/windowed-collection/collection-layout'
import { useWindowedCollection } from '../../library/windowed-collection/use-windowed-collection'
import { WindowedCollectionBody, WindowedCollectionRow } from '../../library/windowed-collection/windowed-collection'
import { RecycleBinCard } from './recycle-bin-card'
import { RecycleBinListState } from './recycle-bin-list-state'
import type { RecycleBin } from './use-recycle-bin'

/**
 * The sizes here are what the windowing reckons with, so they have to agree with what is really
 * drawn. Each list row counts for 64 and its gap for 4, which puts consecutive rows 68 apart.
 */
const LAYOUTS = {
  cards: COLLECTION_CARDS,
  list: { columns: 1, itemHeight: 64, headingHeight: 40, gap: 4, groupGap: 16 },
}
/**
 * Stands outside the component to stay the same function from render to render.
 */
const getId = ({ id }: RecycleBinItem) => id

/** The groups of the bin, of which only the rows in sight are drawn. */
export function RecycleBinList({ bin, viewMode }: { bin: RecycleBin; viewMode: LibraryViewMode }) {
  const { t } = useI18n()
  // State and not a ref: when the element is mounted, this renders again and the windowing gets
  // the element to work on.
  const [surface, setSurface] = useState<HTMLElement | null>(null)
  const { groups, selection, orderedIds, busy } = bin
  const { visibleRows, columns, itemWidth, gap, height, getItemRects } = useWindowedCollection(groups, surface, getId, LAYOUTS[viewMode])

  // The promise is undefined where there is no local store, and then nothing happens. A failure
  // ends in a toast instead of an unhandled rejection.
  function reveal(showing: Promise<void> | undefined) {
    showing?.catch((error) => appToast.errorFrom(error, t('localFiles.revealFailed')))
  }
  const revealBin = (scope: WorkspaceRevealTarget['scope'] & string) => reveal(revealLocalFile({ kind: 'trash', scope }))

  // The personal bin is offered for revealing just when an item of it is present, because its
  // label is taken from that item. The local one is offered even while the bin is empty.
  const personal = bin.items.find(({ scope }) => scope === 'personal')
  const revealLabel = fileManagerRevealLabel(t)
  // Holds back what needs items, selecting and emptying; revealing a folder depends on busy alone.
  const nothing = busy || bin.items.length === 0
  const surfaceActions: EntityAction[] = [
    {
      id: 'select-all',
      label: t('recycleBin.actions.selectAll'),
      disabled: nothing,
      // Takes the ids of the whole bin, not of the rows in sight.
      onSelect: () => selection.update(new Set(orderedIds)),
    },
    { id: 'reveal-local', label: `${revealLabel} · local`, disabled: busy, onSelect: () => revealBin('local') },
    ...(personal
      ? [{ id: 'reveal-personal', label: `${revealLabel} · ${personal.scopeLabel}`, disabled: busy, onSelect: () => revealBin('personal') }]
      : []),
    {
      id: 'empty',
      label: t('recycleBin.actions.empty'),
      disabled: nothing,
      destructive: true,
      // The second argument sets this apart from removing the same ids after selecting them by
      // hand.
      onSelect: () => bin.requestRemove(orderedIds, true),
    },
  ]

  // Shared by the card and list layouts; just the items of the visible rows pass through here.
  function renderItem(item: RecycleBinItem) {
    const { id } = item
    // Worked out when an action is picked, not for every card drawn. It starts from the item whose
    // menu was used and the current selection, so one menu can act on several items. Restoring and
    // removing use it; revealing takes the one item.
    const concerned = () => [...getCollectionContextSelection(id, selection.ids)]
    return (
      <RecycleBinCard
        key={id}
        item={item}
        viewMode={viewMode}
        selected={selection.ids.has(id)}
        selectionActive={selection.active}
        disabled={busy}
        onClick={(event) => selection.activate(id, event, () => {})}
        onToggle={() => selection.toggle(id)}
        onMenu={() => busy || selection.selectForMenu(id)}
        onRestore={() => bin.requestRestore(concerned())}
        onReveal={() => reveal(localStore()?.revealLocalRecycleBinItem(id))}
        onRemove={() => bin.requestRemove(concerned())}
      />
    )
  }

  // The header stands outside the context menu's trigger, and is left out over an empty bin, where
  // there are no columns to name.
  return (
    <>
      {viewMode === 'list' && bin.items.length > 0 && <RecycleBinListHeader />}
      <ContextMenu modal={false}>
        <ContextMenuTrigger asChild>
          <MarqueeSelectionSurface
            ref={setSurface}
            aria-label={t('recycleBin.title')}
            aria-busy={busy}
            className="recycle-bin-surface"
            orderedIds={orderedIds}
            selectedIds={selection.ids}
            onSelectionChange={selection.update}
            onDeleteSelection={() => bin.requestRemove([...selection.ids])}
            disabled={busy}
            getItemRects={getItemRects}
          >
            {bin.items.length === 0 ? (
              <RecycleBinListState list={bin.list} />
            ) : (
              <WindowedCollectionBody height={height}>
                {visibleRows.map((row) =>
                  row.heading ? (
                    <WindowedCollectionRow key={row.key} top={row.top} height={row.height}>
                      <GroupHeading row={row} bin={bin} />
                    </WindowedCollectionRow>
                  ) : (
                    <WindowedCollectionRow
                      key={row.key}
                      top={row.top}
                      height={row.height}
                      columns={columns}
                      itemWidth={itemWidth}
                      gap={gap}
                    >
                      {row.items.map(renderItem)}
                    </WindowedCollectionRow>
                  ),
                )}
              </WindowedCollectionBody>
            )}
          </MarqueeSelectionSurface>
        </ContextMenuTrigger>
        <ContextMenuContent className="min-w-44">
          <EntityMenuItems actions={surfaceActions} contextMenu />
        </ContextMenuContent>
      </ContextMenu>
    </>
  )
}

/**
 * The checkbox speaks for the whole group, including items whose rows aren't drawn, as it looks
 * the group up in the bin instead of reading the row.
 */
function GroupHeading({ row, bin: { groups, selection, busy } }: { row: CollectionRow<RecycleBinItem>; bin: RecycleBin }) {
  const { t } = useI18n()
  const group = groups.find(({ id }) => id === row.groupId)
  if (!group) return null
  const ids = group.items.map(getId)
  const selectedCount = ids.filter((id) => selection.ids.has(id)).length
  // With three items, none selected leaves the box empty, two make it indeterminate and three tick
  // it.
  const allSelected = selectedCount === ids.length

  // A partly selected group is completed first: with two of three selected, a press adds the
  // third, and the next press takes out all three.
  function toggleGroup() {
    // Starts from a copy of the selection, so what is selected in other groups is kept and the
    // bin's own set isn't changed behind its back.
    const next = new Set(selection.ids)
    for (const id of ids) {
      if (allSelected) next.delete(id)
      else next.add(id)
    }
    selection.update(next)
  }
  return (
    <div data-marquee-ignore="" className="flex h-full items-center gap-2.5 font-semibold">
      <Checkbox
        aria-label={`${t('recycleBin.actions.selectGroup')} · ${group.label}`}
        checked={allSelected || (selectedCount > 0 && 'indeterminate')}
        disabled={busy}
        onCheckedChange={toggleGroup}
      />
      <h2 className="truncate">{group.label}</h2>
    </div>
  )
}

/**
 * Six cells for the six columns of a row. The empty ones stand over the checkbox, the preview and
 * the menu, and are needed to keep the named ones above their columns.
 */
function RecycleBinListHeader() {
  const { t } = useI18n()
  return (
    <div className="recycle-bin-list-header" style={{ gridTemplateColumns: recycleBinListColumnTemplate }}>
      <span />
      <span />
      <span>{t('common.columns.name')}</span>
      <span className="text-center">{t('common.columns.workspace')}</span>
      <span>{t('recycleBin.deletedAt')}</span>
      <span />
    </div>
  )
}
