import { type DragEvent, type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import type { WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { CollectionBatchActions, CollectionBatchBar } from '../../library/collections/collection-batch-bar'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { useHomeSelection } from '../../library/collections/use-home-selection'
import { revealLocalFile } from '../../library/reveal-local-file'
import type { NodeMenuModule } from '../../workbench/add-node/node-menu-groups'
import type { CanvasNodeMediaPreviewDetails } from '../../workbench/media-preview/media-preview-details'
import { groupFolderNodes } from './folder-groups'
import { FolderInspectorDrawer } from './folder-inspector-drawer'
import { FolderNodeItem } from './folder-node-item'
import { FolderSurface } from './folder-surface'
import { FolderToolbar } from './folder-toolbar'
import { readFolderView, storeFolderView } from './folder-view-preference'
import { localFileRevealTargetForNode } from '../../nodes/node-reveal-target'
import './project-folder.css'
import { hasAllShotVideos } from '#interface-rules/script-videos/batch-completion'
import { ResourceBrowserLayout } from '../../library/collections/resource-browser'

export interface ProjectFolderBrowserProps<Module> {
  projectId: string
  document: CanvasDocument
  /** What can be added. */
  modules: readonly Module[]
  /** The editor's own selection. */
  selectedIds: readonly string[]
  selectedWindow: CanvasWindow | null | undefined
  /** Shows the selected node. */
  inspector: ReactNode
  resolvePreview: (node: CanvasWindow) => CanvasNodeMediaPreviewDetails | null
  onSelectionChange: (ids: string[]) => void
  onCreate: (module: Module) => void
  onUpload: () => void
  onPaste: () => void
  onDelete: (ids: string[]) => void
  onCopy: (id: string) => void
  onShowInCanvas: (id: string) => void
  onUndo: () => void
  onRedo: () => void
  canUndo: boolean
  canRedo: boolean
  onDrop: (event: DragEvent<HTMLElement>) => void
  footerActions?: ReactNode
}

/** A project's nodes as a folder. It changes nothing itself: the editor does. */
export function ProjectFolderBrowser<Module extends NodeMenuModule>(props: ProjectFolderBrowserProps<Module>) {
  return <ProjectFolder key={props.projectId} {...props} />
}

function ProjectFolder<Module extends NodeMenuModule>(props: ProjectFolderBrowserProps<Module>) {
  const { t } = useI18n()
  const { projectId, document, selectedIds, selectedWindow, onSelectionChange, onDelete, onCopy } = props
  const [view, setView] = useState(readFolderView)
  const [search, setSearch] = useState('')
  const [isPicking, setPicking] = useState(false)
  const [isInspecting, setInspecting] = useState(false)

  const groups = useMemo(
    () => groupFolderNodes(document.windows, search).map(({ type, nodes }) => ({ id: type, items: nodes })),
    [document.windows, search],
  )
  const orderedIds = useMemo(() => groups.flatMap(({ items }) => items.map(({ id }) => id)), [groups])
  const selection = useHomeSelection(orderedIds)

  // What a search hides can't stay selected: the next command would change what nobody sees.
  const dropHidden = useEffectEvent((shown: ReadonlySet<string>) => {
    const kept = selectedIds.filter((id) => shown.has(id))
    if (kept.length < selectedIds.length) onSelectionChange(kept)
  })
  useEffect(() => dropHidden(new Set(orderedIds)), [orderedIds])

  function changeView(next: LibraryViewMode) {
    setView(next)
    storeFolderView(next)
    setInspecting(false)
  }

  function openNode(id: string) {
    onSelectionChange([id])
    if (view === 'cards') setInspecting(true)
  }

  /** What a key acts on; nothing when it could mean several. */
  function getOnlyNode(): string | undefined {
    const [first, ...others] = selection.ids
    return others.length > 0 ? undefined : (first ?? selectedWindow?.id)
  }

  function pressKeyInView(event: KeyboardEvent<HTMLElement>) {
    const isCopy = (event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === 'c'
    if (!isCopy || event.defaultPrevented || !isOwnTarget(event)) return
    event.preventDefault()
    event.stopPropagation()
    const id = getOnlyNode()
    if (id) onCopy(id)
  }

  function pressKeyOnSurface(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Enter' || event.defaultPrevented || !isOwnTarget(event)) return
    const target = event.target as HTMLElement
    const item = target.closest<HTMLElement>('[data-marquee-item-id]')
    // The other controls of an item answer Enter themselves.
    if (item && !target.matches('.library-entity-open')) return
    event.preventDefault()
    const id = item ? item.dataset.marqueeItemId : getOnlyNode()
    if (id) openNode(id)
  }

  function reveal(target: WorkspaceRevealTarget) {
    revealLocalFile(target).catch((error) => appToast.errorFrom(error, localizeUserError(error, t, 'localFiles.revealFailed')))
  }

  function add(act: () => void) {
    setSearch('')
    act()
    setPicking(false)
  }
  const adding = {
    modules: props.modules,
    onCreateModule: (module: Module) =>
      add(() => {
        props.onCreate(module)
        // For a world asset, a dialog asks which one first.
        if (module.type !== 'world-asset') setInspecting(true)
      }),
    onUpload: () => add(props.onUpload),
    onPaste: () => add(props.onPaste),
  }
  const deleteSelection = () => onDelete([...selection.ids])

  const surface = (
    <FolderSurface
      view={view}
      search={search}
      groups={groups}
      orderedIds={orderedIds}
      selection={selection}
      adding={adding}
      currentId={selectedWindow?.id}
      emptyText={t(document.windows.length === 0 ? 'projectFolder.empty' : 'projectFolder.noMatches')}
      onDeleteSelection={deleteSelection}
      onRevealProject={() => reveal({ kind: 'project', entityId: projectId })}
      onKeyDown={pressKeyOnSurface}
      renderItem={(node) => (
        <FolderNodeItem
          key={node.id}
          node={node}
          view={view}
          preview={props.resolvePreview(node)}
          hasAllShotVideos={hasAllShotVideos(props.document.windows, node)}
          selected={selection.ids.has(node.id)}
          selectionActive={selection.active}
          current={selectedWindow?.id === node.id && !selection.ids.has(node.id)}
          onClick={(event) => selection.activate(node.id, event, () => openNode(node.id))}
          onToggle={() => selection.toggle(node.id)}
          onMenu={() => selection.selectForMenu(node.id)}
          onOpen={() => openNode(node.id)}
          onCopy={() => onCopy(node.id)}
          onShowInCanvas={() => props.onShowInCanvas(node.id)}
          onReveal={() => reveal(localFileRevealTargetForNode(node, projectId))}
          onDelete={() => (selection.ids.has(node.id) ? deleteSelection() : onDelete([node.id]))}
        />
      )}
    />
  )

  return (
    <div
      className="project-folder"
      onKeyDown={pressKeyInView}
      onDragOver={(event) => {
        event.preventDefault()
        event.dataTransfer.dropEffect = 'copy'
      }}
      onDrop={(event) => {
        if (event.defaultPrevented) return
        event.preventDefault()
        event.stopPropagation()
        setSearch('')
        props.onDrop(event)
      }}
    >
      <FolderToolbar
        view={view}
        onViewChange={changeView}
        search={search}
        onSearchChange={setSearch}
        pickerOpen={isPicking}
        onPickerOpenChange={setPicking}
        adding={adding}
        canUndo={props.canUndo}
        canRedo={props.canRedo}
        onUndo={props.onUndo}
        onRedo={props.onRedo}
      />
      <ResourceBrowserLayout
        view={view}
        browser={surface}
        inspector={selectedWindow && <div data-folder-inspector="">{props.inspector}</div>}
      />
      {(selection.active || props.footerActions) && (
        <CollectionBatchBar>
          <CollectionBatchActions
            summary={selection.active && interpolateMessage(t('worlds.selection.count'), { count: selection.ids.size })}
            allSelected={selection.ids.size === orderedIds.length}
            onSelectAll={() => selection.update(new Set(orderedIds))}
            onClear={selection.active ? selection.clear : undefined}
            onDelete={selection.active ? deleteSelection : undefined}
          />
          {props.footerActions}
        </CollectionBatchBar>
      )}
      <FolderInspectorDrawer
        open={view === 'cards' && isInspecting && Boolean(selectedWindow)}
        title={selectedWindow?.title || t('projectFolder.inspect')}
        onClose={() => setInspecting(false)}
      >
        {props.inspector}
      </FolderInspectorDrawer>
    </div>
  )
}

const FOREIGN = [
  'input, textarea, select, [contenteditable]:not([contenteditable="false"])',
  ...['menu', 'dialog', 'alertdialog'].map((role) => `[role="${role}"]`),
  '[data-folder-inspector]',
].join()

/** React also reports keys that are pressed in menus and dialogs opened from here. */
function isOwnTarget({ currentTarget, target }: KeyboardEvent<HTMLElement>): boolean {
  return target instanceof Element && currentTarget.contains(target) && !target.closest(FOREIGN)
}
