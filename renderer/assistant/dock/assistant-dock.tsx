import { lazy, memo, Suspense, useEffect } from 'react'
import { classNames, Skeleton } from '../../foundation/controls'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { CanvasChromeBar } from '../../workbench/chrome/canvas-chrome-bar'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { assistantComposerOpen } from '../../workbench/features/assistant-slots'
import { CLOSED, PANEL_ID, PANEL_MARKS, useAssistantDockState, useDock } from './dock-state'
import { AssistantDockTrigger, focusDockTrigger } from './dock-trigger'
import { useAssistantCanvasFollow } from './use-canvas-follow'
import { useDockPolling } from './use-dock-polling'

const AssistantPanel = lazy(async () => ({ default: (await import('../panel/assistant-panel')).AssistantPanel }))

/** The assistant of the open project. */
export function AssistantDock() {
  useAssistantCanvasFollow(useDockPolling())
  const { visible, open } = useAssistantDockState(({ visible, open }) => ({ visible, open }))
  const hasToolbar = useEditorState(({ projectView }) => projectView === 'canvas')
  if (!visible) return null
  return (
    <>
      {!hasToolbar && (
        <CanvasChromeBar className="fixed bottom-5 left-1/2 z-(--z-canvas-chrome) -translate-x-1/2">
          <AssistantDockTrigger />
        </CanvasChromeBar>
      )}
      {open && <DockPopover />}
    </>
  )
}

const keep = (event: Event) => event.preventDefault()

const DockPopover = memo(function DockPopover() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const dock = useDock()
  const expanded = useAssistantDockState((state) => state.expanded)
  useEffect(() => {
    assistantComposerOpen.set(editor, true)
    return () => assistantComposerOpen.set(editor, false)
  }, [editor])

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
          'flex max-h-[calc(100vh-116px)] w-[min(680px,100vw-32px)] flex-col overflow-hidden rounded-xl p-0',
          expanded && 'h-170',
        )}
        onInteractOutside={keep}
        onOpenAutoFocus={keep}
        onCloseAutoFocus={focusDockTrigger}
        // There Escape takes back the input method's candidates.
        onEscapeKeyDown={(event) => event.isComposing && keep(event)}
      >
        <Suspense fallback={<Skeleton className="m-3 h-48" />}>
          <AssistantPanel />
        </Suspense>
      </PopoverContent>
    </Popover>
  )
})
