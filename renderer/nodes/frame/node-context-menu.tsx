/*
 * Provides a single context menu for all nodes inside it, with copying, revealing the local file
 * and deleting. A right click finds its node through the DOM, stores the id and has the editor
 * open the menu for that node; the items then act on the stored id. Closing is handled here too,
 * as the menu is not modal. Deleting takes a path of its own, in which the menu closes first and
 * the editor is asked afterwards.
 */
import { Copy, Folder, Trash2 } from 'lucide-react'
import { type MouseEvent, type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { localizeUserError } from '../../foundation/errors'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuShortcut,
  ContextMenuTrigger,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../../library/local-store'
import { fileManagerRevealLabel, revealLocalFile } from '../../library/reveal-local-file'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { localFileRevealTargetForNode } from '../node-reveal-target'

/** Gives all nodes inside it their menu: one for thousands of them. */
export function NodeContextMenu({ children }: { children: ReactNode }) {
  const editor = useCanvasEditor()
  // `count` is the key of the menu's content: it grows with each opening, so a second right click
  // on the same node also builds new content.
  const [opening, setOpening] = useState({ count: 0, windowId: '' })
  const [open, setOpen] = useState(false)
  const content = useRef<HTMLDivElement>(null)
  // A ref, so that a second request in the same moment sees it at once, without waiting for a
  // render.
  const isDeleting = useRef(false)

  useEffect(() => {
    if (!open) return
    // Nodes keep their presses to themselves, so this comes before them.
    const close = ({ target }: Event) => content.current?.contains(target as Node) || setOpen(false)
    // Listens in the capture phase and only while the menu is open. A press inside the content
    // leaves it open, so that the item can still be chosen.
    document.addEventListener('pointerdown', close, { capture: true })
    return () => document.removeEventListener('pointerdown', close, { capture: true })
  }, [open])

  function openOnNode(event: MouseEvent) {
    const id = (event.target as Element).closest<HTMLElement>('[data-canvas-window]')?.dataset.nodeId
    // Between nodes no menu opens. The event is not stopped there, so handlers further out still
    // receive it.
    if (!id) return event.preventDefault()
    event.stopPropagation()
    setOpening(({ count }) => ({ count: count + 1, windowId: id }))
    editor.openWindowFromContextMenu(id)
  }

  /** The press, the click and the menu each ask for it; the node is asked about once, when the menu is gone. */
  function requestDelete(id: string) {
    if (isDeleting.current) return
    isDeleting.current = true
    setOpen(false)
    // The flag is cleared before the editor is asked, so a later deletion can start even while
    // this request is still pending.
    setTimeout(() => {
      isDeleting.current = false
      void editor.requestDeleteWindow(id)
    })
  }

  return (
    <ContextMenu modal={false} open={open} onOpenChange={setOpen}>
      <ContextMenuTrigger asChild onContextMenu={openOnNode}>
        <div className="contents">{children}</div>
      </ContextMenuTrigger>
      {/* While it fades out, nothing on it can be pressed any more. Opened again meanwhile, it is a new one and takes the keyboard. */}
      <ContextMenuContent key={opening.count} ref={content} className="min-w-52 data-[state=closed]:pointer-events-none">
        <NodeMenuItems windowId={opening.windowId} onDelete={() => requestDelete(opening.windowId)} />
      </ContextMenuContent>
    </ContextMenu>
  )
}

function NodeMenuItems({ windowId, onDelete }: { windowId: string; onDelete: () => void }) {
  const editor = useCanvasEditor()
  const { t } = useI18n()

  // Deletes on the press itself, and only for the main button. The keyboard reaches `onDelete`
  // through `onSelect` instead.
  function pressDelete(event: PointerEvent) {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    onDelete()
  }

  function reveal() {
    // Looked up when the item is chosen, not when the menu is drawn. A node that is gone by then
    // is passed over silently.
    const window = editor.documentRef.current.windows.find(({ id }) => id === windowId)
    if (!window) return
    const target = localFileRevealTargetForNode(window, editor.get().project.id)
    // A failed reveal ends in a toast with a localised message.
    revealLocalFile(target).catch((error) => appToast.errorFrom(error, localizeUserError(error, t, 'localFiles.revealFailed')))
  }

  return (
    <>
      <ContextMenuItem onSelect={() => editor.copyWindow(windowId)}>
        <Copy size={16} />
        {t('canvas.nodeMenu.copy')}
        <ContextMenuShortcut keys={['⌘', 'C']} />
      </ContextMenuItem>
      <ContextMenuItem disabled={!localStore()} onSelect={reveal}>
        <Folder size={16} />
        {fileManagerRevealLabel(t)}
      </ContextMenuItem>
      <ContextMenuSeparator />
      <ContextMenuItem destructive data-node-menu-action="delete" onPointerDownCapture={pressDelete} onSelect={onDelete}>
        <Trash2 size={16} />
        {t('canvas.nodeMenu.delete')}
        <ContextMenuShortcut keys={['Delete']} />
      </ContextMenuItem>
    </>
  )
}
