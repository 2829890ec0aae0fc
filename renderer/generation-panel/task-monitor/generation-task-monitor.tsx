/*
 * Shows a toolbar button with the number of active runs, and a panel that lists the runs of the
 * open project. The button and the header work from counts, while `TaskList` reads the tasks
 * themselves, so the two subscribe to the editor separately. Both derive their data from the
 * document's windows, and no second list of tasks is kept that could go stale. Rows act through
 * the control in the task slot, and focusing a node goes back through the monitor, which closes
 * the panel first.
 */
import { ListChecks, TriangleAlert } from 'lucide-react'
import { useCallback, useState } from 'react'
import { Badge, Button, Spinner } from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ToolbarTooltip } from '../../workbench/chrome/toolbar-tooltip'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { generationTaskSlot, leftQueuedVideos } from '../../workbench/features/generation-task-slot'
import { GenerationTaskRow } from './generation-task-row'
import { collectGenerationTasks, compareGenerationTasks, countGenerationTasks } from './generation-tasks'

/**
 * Limits the rows, not the counts: with 60 tasks the list ends after 50, while the header still
 * works from all 60.
 */
const maxVisibleTasks = 50

/** The runs of the open project. Closed, it is drawn anew only when their numbers change. */
export function GenerationTaskMonitor() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [isOpen, setOpen] = useState(false)
  // Videos left in the queue are known outside the document, so they are subscribed to separately
  // and passed into the count.
  const leftQueued = leftQueuedVideos.useValue()
  const counts = useEditorState(({ document }) => countGenerationTasks(collectGenerationTasks(document.windows), leftQueued))
  const { active, failed } = counts
  // Kept the same between renders, because a new function would make the memoized rows draw again.
  const focusTask = useCallback(
    (windowId: string) => {
      setOpen(false)
      // The folder view has its own way to show a node: there it is selected, elsewhere the editor
      // focuses it.
      if (editor.get().projectView === 'folder') editor.selectWindow(windowId)
      else editor.focusGenerationTaskWindow(windowId)
    },
    [editor],
  )
  // Empty when nothing is running, which leaves the button with its icon alone and drops the colon
  // from its accessible name.
  const running = active > 0 ? interpolateMessage(t('canvas.generationTasks.runningCount'), { active }) : ''
  // Key presses inside the panel are stopped there, so they don't bubble on to handlers further
  // up, such as shortcuts.
  return (
    <FloatingPanel open={isOpen} onOpenChange={setOpen}>
      <ToolbarTooltip label={t('canvas.generationTasks.tooltip')} hidden={isOpen}>
        <FloatingPanelTrigger asChild>
          <Button
            type="button"
            variant="ghost"
            size={active > 0 ? 'md' : 'icon'}
            aria-label={t('canvas.generationTasks.open') + (running && `: ${running}`)}
            className="tabular-nums"
          >
            {active > 0 ? <Spinner /> : <ListChecks size={16} />}
            {running}
          </Button>
        </FloatingPanelTrigger>
      </ToolbarTooltip>
      <FloatingPanelContent
        align="end"
        sideOffset={12}
        aria-label={t('canvas.generationTasks.title')}
        className="flex max-h-[80dvh] w-96 flex-col overflow-hidden p-0"
        onKeyDown={(event) => event.stopPropagation()}
      >
        <header className="flex items-center gap-3 border-b border-border px-4 py-3">
          <div className="min-w-0 flex-1">
            <h2 className="text-sm font-semibold">{t('canvas.generationTasks.title')}</h2>
            <p className="text-xs text-fg-muted tabular-nums">{interpolateMessage(t('canvas.generationTasks.summary'), counts)}</p>
          </div>
          {failed > 0 && (
            <Badge tone="error">
              <TriangleAlert size={12} />
              {failed}
            </Badge>
          )}
        </header>
        <TaskList onFocusTask={focusTask} />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

function TaskList({ onFocusTask }: { onFocusTask: (windowId: string) => void }) {
  const { t } = useI18n()
  // May be undefined, and then the rows leave out retrying and stopping.
  const control = generationTaskSlot.of(useCanvasEditor())
  // Sorting comes before cutting, so the tasks dropped are the last in order and not merely the
  // last in the document. `sort` works in place, so `collectGenerationTasks` has to return an
  // array of its own.
  const tasks = useEditorState(({ document }) =>
    collectGenerationTasks(document.windows).sort(compareGenerationTasks).slice(0, maxVisibleTasks),
  )
  if (tasks.length === 0) {
    return (
      <p className="grid justify-items-center gap-3 px-6 py-10 text-center text-xs text-fg-muted">
        <ListChecks size={28} />
        {t('canvas.generationTasks.empty')}
      </p>
    )
  }
  return (
    <ul className="min-h-0 divide-y divide-border overflow-y-auto">
      {tasks.map((task) => (
        <GenerationTaskRow key={task.id} task={task} control={control} onFocusTask={onFocusTask} />
      ))}
    </ul>
  )
}
