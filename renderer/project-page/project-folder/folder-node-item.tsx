import { Copy, Eye, Folder, Frame, Trash2 } from 'lucide-react'
import { createElement, type MouseEvent } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { Button, ViewfinderCorners } from '../../foundation/controls'
import { MediaThumbnail } from '../../foundation/media'
import {
  CollectionSelectionCheckbox,
  CutText,
  collectionMediaZoomClassName,
  collectionRowClassName,
  type EntityAction,
  EntityContextMenu,
  LibraryEntityCard,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { EmptyCover } from '../../library/collections/collection-cover-mosaic'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { fileManagerRevealLabel } from '../../library/reveal-local-file'
import type { CanvasNodeMediaPreviewDetails } from '../../workbench/media-preview/media-preview-details'
import { getShownNodeType, getWorkbenchNodeDefinition } from '../../workbench/node-types/node-definitions'
import { ProjectFolderNodeSummary, readFolderNodeText } from './project-folder-node-summary'

export interface FolderNodeItemProps {
  node: CanvasWindow
  view: LibraryViewMode
  preview: CanvasNodeMediaPreviewDetails | null
  hasAllShotVideos: boolean
  /** Among those that are selected together. */
  selected: boolean
  /** Anything is selected. */
  selectionActive: boolean
  /** The list has it open beside itself. */
  current: boolean
  onClick: (event: MouseEvent) => void
  onToggle: () => void
  /** Its menu is about to open. */
  onMenu: () => void
  onOpen: () => void
  onCopy: () => void
  onShowInCanvas: () => void
  onReveal: () => void
  onDelete: () => void
}

/** One node, as a card or as a line of the list. */
export function FolderNodeItem(props: FolderNodeItemProps) {
  const { t } = useI18n()
  const { node, view, selected, selectionActive } = props
  const actions: EntityAction[] = [
    { id: 'open', label: t('projectFolder.open'), icon: Eye, onSelect: props.onOpen },
    { id: 'copy', label: t('canvas.nodeMenu.copy'), icon: Copy, onSelect: props.onCopy },
    { id: 'show', label: t('canvas.nodeMenu.showInCanvas'), icon: Frame, onSelect: props.onShowInCanvas },
    { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, onSelect: props.onReveal },
    { id: 'delete', label: t('common.actions.delete'), icon: Trash2, destructive: true, onSelect: props.onDelete },
  ]
  const checkbox = (
    <CollectionSelectionCheckbox
      selected={selected}
      selectionActive={selectionActive}
      placement={view === 'cards' ? 'overlay' : 'inline'}
      label={`${t('projectFolder.select')} ${node.title}`}
      onToggle={props.onToggle}
    />
  )
  const ariaPressed = selectionActive ? selected : undefined

  if (view === 'cards') {
    return (
      <LibraryEntityCard
        ariaLabel={node.title}
        ariaPressed={ariaPressed}
        selected={selected}
        selectionId={node.id}
        contextActions={actions}
        onContextSelect={props.onMenu}
        onClick={props.onClick}
        preview={<CardMedia {...props} />}
        previewOverlay={checkbox}
      >
        <CutText className="font-semibold">{node.title}</CutText>
      </LibraryEntityCard>
    )
  }
  return (
    <EntityContextMenu actions={actions} onContextSelect={props.onMenu}>
      <div data-hover-reveal="" data-marquee-item-id={node.id} className={collectionRowClassName(selected || props.current)}>
        <Button
          type="button"
          variant="none"
          aria-label={node.title}
          aria-pressed={ariaPressed}
          aria-current={props.current || undefined}
          className="library-entity-open"
          onClick={props.onClick}
        />
        <div className="library-entity-content flex h-full items-center gap-2.5 px-2">
          <div className="grid size-8 flex-none place-items-center overflow-hidden rounded-md bg-muted text-fg-muted">
            <Thumbnail {...props} iconSize={16} />
          </div>
          <CutText className="flex-1">{node.title}</CutText>
          <span className="library-entity-control flex">{checkbox}</span>
        </div>
      </div>
    </EntityContextMenu>
  )
}

function CardMedia(props: FolderNodeItemProps) {
  const { node, hasAllShotVideos } = props
  const hasSummary = node.type === 'script' || (node.type === 'text-editor' && readFolderNodeText(node.data.text))
  if (hasSummary) {
    return <ProjectFolderNodeSummary node={node} hasAllShotVideos={hasAllShotVideos} />
  }
  return <Thumbnail {...props} iconSize={24} framed />
}

/** The node's picture, or else the icon of its type. */
function Thumbnail({ node, preview, iconSize, framed = false }: FolderNodeItemProps & { iconSize: number; framed?: boolean }) {
  const { icon, ink } = getWorkbenchNodeDefinition(getShownNodeType(node)) ?? {}
  if (preview) return <MediaThumbnail {...preview} alt="" className="size-full" imageClassName={collectionMediaZoomClassName} />
  const symbol = icon && <span style={{ color: ink }}>{createElement(icon, { size: iconSize })}</span>
  return framed ? (
    <EmptyCover>
      <ViewfinderCorners />
      {symbol}
    </EmptyCover>
  ) : (
    symbol
  )
}
