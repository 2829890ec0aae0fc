/*
 * Runs the polling and canvas-follow hooks for as long as the dock is mounted, and shows the
 * assistant panel in a popover while the dock store is both visible and open. Closing only writes
 * CLOSED to that store: the popover unmounts, but the drafts in the store remain. The panel's code
 * is imported on first use, with a skeleton in its place until it arrives.
 */
import { lazy, memo, Suspense, useEffect } from 'react'
import { classNames, Skeleton } from '../../foundation/controls'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { assistantComposerOpen } from '../../workbench/features/assistant-slots'
import { CLOSED, PANEL_ID, PANEL_MARKS, useAssistantDockState, useDock } from './dock-state'
import { focusDockTrigger } from './dock-trigger'
import { keepKeysInPanel } from './keep-keys-in-panel'
import { useAssistantCanvasFollow } from './use-canvas-follow'
import { useDockPolling } from './use-dock-polling'

const AssistantPanel = lazy(async () => ({ default: (await import('../panel/assistant-panel')).AssistantPanel }))

/** The assistant of the open project. */
export function AssistantDock() {
  // Called here and not in the popover, so that both hooks go on while the panel is closed.
  useAssistantCanvasFollow(useDockPolling())
  return useAssistantDockState(({ visible, open }) => visible && open) && <DockPopover />
}

/**
 * Cancels the popover's own reaction: interaction outside must not close it, and opening must not
 * move the focus.
 */
const keep = (event: Event) => event.preventDefault()

/**
 * Without props, memo keeps renders of AssistantDock from reaching the popover.
 */
const DockPopover = memo(function DockPopover() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const dock = useDock()
  const expanded = useAssistantDockState((state) => state.expanded)
  // When the editor changes, the cleanup clears the flag of the old one before the new one is set.
  useEffect(() => {
    assistantComposerOpen.set(editor, true)
    return () => assistantComposerOpen.set(editor, false)
  }, [editor])
  // The function returns its own stop function, which React runs as the cleanup on unmount.
  useEffect(keepKeysInPanel, [])

  return (
    <Popover open onOpenChange={() => dock.setState(CLOSED)}>
      <PopoverAnchor className="pointer-events-none fixed bottom-20 left-1/2 size-0" />
      <PopoverContent
        {...PANEL_MARKS}
        id={PANEL_ID}
        aria-label={t('assistantRuntime.title')}
        side="top"
        sideOffset={8}
        collisionPadding={16}
        className={classNames(
          'flex max-h-[calc(100vh-116px)] w-[min(680px,100vw-32px)] flex-col overflow-x-hidden overflow-y-auto rounded-xl p-0',
          expanded && 'h-170',
        )}
        onInteractOutside={keep}
        onOpenAutoFocus={keep}
        onCloseAutoFocus={focusDockTrigger}
      >
        <Suspense fallback={<Skeleton className="m-3 h-48" />}>
          <AssistantPanel />
        </Suspense>
      </PopoverContent>
    </Popover>
  )
})
