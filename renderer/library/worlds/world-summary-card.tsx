/*
 * Draws a world as a card in the library, with cover, title, menu, counts and an optional
 * workspace line. The card holds one piece of state, a counter that carries a rename request from
 * the menu to the title. The preview comes from outside and has three states, which the cover and
 * the counts each show in their own way. The mosaic and the line of counts are exported, so they
 * can be used without the card.
 */
import { Box, Globe, Image, Users } from 'lucide-react'
import { type MouseEvent, type ReactNode, useState } from 'react'
import { ViewfinderCorners } from '../../foundation/controls'
import { CutText, type EntityAction, EntityMoreMenu, LibraryEntityCard } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { CollectionCoverMosaic, EmptyCover } from '../collections/collection-cover-mosaic'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'
import { type LibraryEntityNaming, LibraryEntityTitle } from '../collections/library-entity-title'
import { WorkspaceLine, type WorkspaceMarker } from '../collections/workspace-marker'
import type { WorldPreviewSummary } from './world-preview'

export interface WorldSummaryCardProps extends LibraryEntityNaming {
  worldName: string
  marker?: WorkspaceMarker | undefined
  /** A short text, such as a date. */
  meta?: string | undefined
  /** Undefined until it is known, null when the world can't be read. */
  preview?: WorldPreviewSummary | null | undefined
  previewOverlay?: ReactNode
  selected?: boolean
  /**
   * While this is off, the card gets no pressed state at all; while it is on, `selected` is
   * announced as pressed or not pressed.
   */
  selectionActive?: boolean
  disabled?: boolean
  showStats?: boolean
  selectionId?: string | undefined
  /** Gets what starts the renaming. */
  actions?: ((requestRename: () => void) => readonly EntityAction[]) | undefined
  onContextSelect?: (() => void) | undefined
  onClick?: ((event: MouseEvent) => void) | undefined
}

export function WorldSummaryCard({
  worldName,
  marker,
  meta,
  preview,
  previewOverlay,
  selected = false,
  selectionActive = false,
  disabled = false,
  showStats = true,
  selectionId,
  actions,
  onContextSelect,
  onClick,
  ...naming
}: WorldSummaryCardProps) {
  const { t } = useI18n()
  // Counts requests instead of holding a flag: a second request changes 1 to 2, whereas a flag
  // that is already true would not change and the title would see nothing new.
  const [editRequests, setEditRequests] = useState(0)
  // The same actions serve the context menu and the "more" button. Without any, the list is empty
  // and the button is left out.
  const menu = actions?.(() => setEditRequests((count) => count + 1)) ?? []
  // The cover is `false` while the preview is undefined, so loading can look different from an
  // empty world. A preview of null passes an empty list and leads to the empty cover. What remains
  // in `naming` goes to the title untouched.
  return (
    <LibraryEntityCard
      ariaLabel={worldName}
      preview={preview !== undefined && <WorldPreviewMosaic worldName={worldName} images={preview?.images ?? []} />}
      previewOverlay={previewOverlay}
      selected={selected}
      disabled={disabled}
      ariaPressed={selectionActive ? selected : undefined}
      selectionId={selectionId}
      contextActions={menu}
      onContextSelect={onContextSelect}
      onClick={onClick}
    >
      <div className="flex h-6 items-center gap-1">
        <LibraryEntityTitle {...naming} title={worldName} editRequestKey={editRequests} onClick={onClick} className="flex-1" />
        {menu.length > 0 && <EntityMoreMenu actions={menu} label={t('worlds.actions.more')} triggerSize="iconSm" />}
      </div>
      <div className="flex items-center justify-between gap-2 text-xs text-fg-muted tabular-nums">
        {showStats && <WorldAssetStatLine preview={preview} />}
        {meta && <CutText>{meta}</CutText>}
      </div>
      {marker && <WorkspaceLine marker={marker} onClick={onClick} />}
    </LibraryEntityCard>
  )
}

export function WorldPreviewMosaic({ worldName, images }: { worldName: string; images: readonly CollectionCoverMedia[] }) {
  // Shown in place of the mosaic when a world has no images.
  const empty = (
    <EmptyCover>
      <ViewfinderCorners />
      <Globe />
    </EmptyCover>
  )
  return <CollectionCoverMosaic media={images} title={worldName} empty={empty} />
}

/** How many characters, scenes and props a world has, as far as that is known. */
export function WorldAssetStatLine({ preview }: { preview: WorldPreviewSummary | null | undefined }) {
  const { t } = useI18n()
  // The counts are undefined both while the preview is loading and when the world can't be read.
  // Either way a dash appears, while a real 0 is shown as 0.
  const stats = [
    { icon: Users, label: t('worlds.stats.characters'), count: preview?.characterCount },
    { icon: Image, label: t('worlds.stats.scenes'), count: preview?.sceneCount },
    { icon: Box, label: t('worlds.stats.props'), count: preview?.propCount },
  ]
  return (
    <span className="flex flex-none items-center gap-2">
      {stats.map(({ icon: Icon, label, count }) => (
        <span key={label} className="flex items-center gap-1">
          <Icon size={13} aria-hidden />
          <span className="sr-only">{label}</span>
          {count ?? '—'}
        </span>
      ))}
    </span>
  )
}
