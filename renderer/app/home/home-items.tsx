/*
 * Draws a project or a world of the library, as a card or as a list row, whichever the view mode
 * asks for. Each component fetches its preview through a hook, then joins the selection props from
 * selectableItem with its own title and marker. The selection itself lives in the shared settings,
 * so a click goes to selection.activate, with the opening of the item handed along as a callback.
 */
import { FolderOpen, Globe } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { LocalProject } from '#schema/records/project'
import type { WorldSummary } from '#schema/records/world'
import { CollectionSelectionCheckbox, type EntityAction } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { LibraryEntityNaming } from '../../library/collections/library-entity-title'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import type { WorkspaceMarker } from '../../library/collections/workspace-marker'
import { useWorldPreview } from '../../library/worlds/use-world-preview'
import { WorldSummaryCard } from '../../library/worlds/world-summary-card'
import { type KnownCovers, useProjectCovers } from './cover-queries'
import { HomeEntityCard, HomeEntityRow } from './home-entity'
import { projectSelectionId, worldSelectionId } from '../../library/collections/home-selection'
import type { LibrarySortField } from './library-sort'
import type { HomeSelection } from '../../library/collections/use-home-selection'

/** What all items of the library are shown with. */
export interface HomeItemSettings {
  viewMode: LibraryViewMode
  sortField: LibrarySortField
  formatDate: (time: string) => string
  markerOf: (workspaceId: string) => WorkspaceMarker
  selection: HomeSelection
  knownCovers: KnownCovers
}

interface HomeItemProps {
  settings: HomeItemSettings
  naming: LibraryEntityNaming
  /**
   * A function and not a finished list: the item passes in the callback that starts a rename, and
   * gets the menu entries back.
   */
  actions: (requestRename: () => void) => readonly EntityAction[]
  /**
   * Gets the id of the record, which is not the selection id that the item is selected by.
   */
  onOpen: (id: string) => void
}

export function ProjectItem({ project, onOpen, ...item }: HomeItemProps & { project: LocalProject }) {
  const { t } = useI18n()
  const { settings } = item
  const previewImages = useProjectCovers(project, settings.knownCovers)
  const selectionId = projectSelectionId(project)
  const shared = {
    ...selectableItem(selectionId, item, t('projects.selection.toggle'), () => onOpen(project.id)),
    icon: FolderOpen,
    title: project.name,
    marker: settings.markerOf(project.workspaceId),
    previewImages,
  }
  // A card shows one date, the one that the library is sorted by: with sortField 'createdAt' that
  // is project.createdAt. A row gets both dates.
  if (settings.viewMode === 'cards') return <HomeEntityCard {...shared} meta={settings.formatDate(project[settings.sortField])} />
  return <HomeEntityRow {...shared} {...datesOf(project, settings)} moreLabel={t('projects.actions.more')} />
}

export function WorldItem({ world, onOpen, ...item }: HomeItemProps & { world: WorldSummary }) {
  const { t } = useI18n()
  const { settings } = item
  const preview = useWorldPreview(world, settings.knownCovers.ofWorld)
  const selectable = selectableItem(worldSelectionId(world), item, t('worlds.listSelection.toggle'), () => onOpen(world.id))
  const marker = settings.markerOf(world.workspaceId)
  if (settings.viewMode === 'cards') {
    // WorldSummaryCard takes the checkbox as previewOverlay, so it is taken out here before the
    // rest is spread.
    const { selectionControl, ...shared } = selectable
    const meta = settings.formatDate(world[settings.sortField])
    return (
      <WorldSummaryCard
        {...shared}
        worldName={world.name}
        marker={marker}
        meta={meta}
        preview={preview}
        previewOverlay={selectionControl}
      />
    )
  }
  // For the row, a preview of null becomes an empty list of images, while undefined stays
  // undefined, so the two cases remain distinct.
  return (
    <HomeEntityRow
      {...selectable}
      {...datesOf(world, settings)}
      icon={Globe}
      title={world.name}
      marker={marker}
      previewImages={preview === null ? [] : preview?.images}
      moreLabel={t('worlds.actions.more')}
    />
  )
}

const datesOf = ({ createdAt, updatedAt }: Record<LibrarySortField, string>, { formatDate }: HomeItemSettings) => ({
  createdAt: formatDate(createdAt),
  updatedAt: formatDate(updatedAt),
})

/**
 * Builds the props that project and world items have in common. It wants the opening already bound
 * to the record, which is why onOpen is left out of the item's props.
 */
function selectableItem(
  selectionId: string,
  { settings, naming, actions }: Omit<HomeItemProps, 'onOpen'>,
  checkboxLabel: string,
  open: () => void,
) {
  const { selection, viewMode } = settings
  const selected = selection.ids.has(selectionId)
  return {
    ...naming,
    actions,
    selected,
    selectionId,
    selectionActive: selection.active,
    selectionControl: (
      <CollectionSelectionCheckbox
        selected={selected}
        selectionActive={selection.active}
        placement={viewMode === 'list' ? 'inline' : 'overlay'}
        label={checkboxLabel}
        onToggle={() => selection.toggle(selectionId)}
      />
    ),
    onContextSelect: () => selection.selectForMenu(selectionId),
    // Whether the item opens is decided in activate, which gets both the event and the callback.
    // Calling open here would bypass the selection.
    onClick: (event: MouseEvent) => selection.activate(selectionId, event, open),
  }
}
