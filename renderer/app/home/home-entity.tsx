/*
 * Draws a library item as a card or as a list row. Both send their props through useHomeEntity,
 * which sorts them into the menu, the title's props and those of the surrounding element, so that
 * selecting, renaming and clicking work alike in both. Layout and facts differ: the card has one
 * line of details, the row has two dates.
 */
import { type MouseEvent, type ReactNode, useState } from 'react'
import { Badge, ViewfinderCorners } from '../../foundation/controls'
import {
  CutText,
  type EntityAction,
  EntityMoreMenu,
  type IconComponent,
  LibraryEntityCard,
  LibraryEntityRow,
  libraryEntityListColumnTemplate,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { CollectionCoverMosaic, EmptyCover } from '../../library/collections/collection-cover-mosaic'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'
import { type LibraryEntityNaming, LibraryEntityTitle } from '../../library/collections/library-entity-title'
import { WorkspaceLine, type WorkspaceMarker } from '../../library/collections/workspace-marker'

interface HomeEntityProps extends LibraryEntityNaming {
  icon: IconComponent
  title: string
  marker: WorkspaceMarker
  /** Undefined until they are known. */
  previewImages: readonly CollectionCoverMedia[] | undefined
  selected?: boolean
  selectionActive?: boolean
  selectionControl?: ReactNode
  selectionId?: string | undefined
  /** Gets what starts the renaming. */
  actions?: ((requestRename: () => void) => readonly EntityAction[]) | undefined
  onContextSelect?: (() => void) | undefined
  onClick?: ((event: MouseEvent) => void) | undefined
}

/**
 * Here the selection control lies over the cover, whereas the row puts it in front. An item
 * without actions gets no menu button.
 */
export function HomeEntityCard({ meta, ...props }: HomeEntityProps & { meta: string }) {
  const { t } = useI18n()
  const { menu, title, entity } = useHomeEntity(props)
  return (
    <LibraryEntityCard {...entity} preview={<HomeEntityCover {...props} framed />} previewOverlay={props.selectionControl}>
      <div className="flex h-6 items-center gap-1">
        <LibraryEntityTitle {...title} className="flex-1" />
        {menu.length > 0 && <EntityMoreMenu actions={menu} label={t('projects.actions.more')} triggerSize="iconSm" />}
      </div>
      <CutText className="text-xs text-fg-muted tabular-nums">{meta}</CutText>
      <WorkspaceLine marker={props.marker} onClick={props.onClick} />
    </LibraryEntityCard>
  )
}

interface HomeEntityRowProps extends HomeEntityProps {
  moreLabel: string
  /** Both as texts. */
  createdAt: string
  updatedAt: string
}

/**
 * The row has to fill the same cells for each item, so an empty span replaces a missing menu;
 * without it the columns would no longer match the template.
 */
export function HomeEntityRow({ moreLabel, createdAt, updatedAt, ...props }: HomeEntityRowProps) {
  const { menu, title, entity } = useHomeEntity(props)
  return (
    <LibraryEntityRow
      {...entity}
      leading={props.selectionControl ?? null}
      preview={<HomeEntityCover {...props} />}
      columnTemplate={libraryEntityListColumnTemplate}
    >
      <LibraryEntityTitle {...title} className="max-w-full justify-self-start" />
      <Badge className="max-w-full justify-self-center">
        <WorkspaceLine marker={props.marker} onClick={props.onClick} />
      </Badge>
      <CutText>{updatedAt}</CutText>
      <CutText>{createdAt}</CutText>
      {menu.length > 0 ? <EntityMoreMenu actions={menu} label={moreLabel} /> : <span />}
    </LibraryEntityRow>
  )
}

/**
 * The card sets framed and gets corners and an icon of 24; the row leaves it out and gets the
 * plain icon of 16.
 */
function HomeEntityCover({ icon: Icon, title, previewImages, framed = false }: HomeEntityProps & { framed?: boolean }) {
  const empty = (
    <EmptyCover>
      {framed && <ViewfinderCorners />}
      <Icon size={framed ? 24 : 16} />
    </EmptyCover>
  )
  // Undefined draws nothing, so an item whose covers are still being read doesn't look empty. An
  // empty list is truthy and reaches the mosaic, along with the empty cover to use.
  return previewImages && <CollectionCoverMosaic media={previewImages} title={title} empty={empty} />
}

function useHomeEntity({
  title,
  selected = false,
  selectionActive = false,
  selectionId,
  actions,
  onContextSelect,
  onClick,
  ...rest
}: HomeEntityProps) {
  // A counter rather than a flag: the second request turns 1 into 2 and is seen as a change, where
  // true would just stay true.
  const [editRequestKey, setEditRequests] = useState(0)
  // One list for both the menu button and the context menu. It is built anew on each render, and
  // without actions it is empty.
  const menu = actions?.(() => setEditRequests((count) => count + 1)) ?? []
  const { validateRename, onInvalidRename, onRename } = rest
  // Outside of selecting, ariaPressed is undefined and not false, so that the item counts as a
  // toggle only while a selection is active.
  return {
    menu,
    title: { title, editRequestKey, validateRename, onInvalidRename, onRename, onClick },
    entity: {
      ariaLabel: title,
      selected,
      ariaPressed: selectionActive ? selected : undefined,
      selectionId,
      contextActions: menu,
      onContextSelect,
      onClick,
    },
  }
}
