/*
 * Lays out the stage editor in a full-screen dialog and gives the parts inside it their session
 * through context. It also decides where undo steps begin, by watching pointer, focus and key
 * events on the whole dialog before the controls inside receive them. Undo keys are passed to the
 * host. Escape is held back while it has something nearer to end than the editor itself.
 */
import { type KeyboardEvent, useEffect } from 'react'
import { useStore } from 'zustand'
import { Dialog, FullscreenDialogContent } from '../../foundation/overlays'
import { isCanvasEditableTarget } from '../../workbench/clipboard/is-canvas-editable-event'
import { readUndoKey } from '../../workbench/keyboard/read-undo-key'
import type { PanoramaOption } from '../inspectors/panorama-fields'
import { DirectorStageTimeline } from '../timeline/director-stage-timeline'
import type { WorldCharacter } from './cast-actions'
import { StageSessionContext } from './session-context'
import { StageHeader } from './stage-header'
import { StageInspector } from './stage-inspector'
import { StageOutline } from './stage-outline'
import { StageQuestions } from './stage-questions'
import type { StageSession } from './stage-session'
import { StageView } from './stage-view'

interface DirectorStageWorkspaceProps {
  session: StageSession
  title: string
  worldCharacters: readonly WorldCharacter[]
  panoramaOptions: readonly PanoramaOption[]
  onClose: () => void
}

/** The full-screen editor of one stage. */
export function DirectorStageWorkspace({ session, title, worldCharacters, panoramaOptions, onClose }: DirectorStageWorkspaceProps) {
  // What open returns is given to React as the cleanup, which runs on closing and before another
  // session is opened.
  useEffect(() => session.open(), [session])
  const timelineOpen = useStore(session.store, (state) => state.timelineOpen)

  // Runs in the capture phase, so the new step has begun before the focused control changes
  // anything. Editable fields are left out, which also leaves their own text undo working.
  function press(event: KeyboardEvent) {
    // A name that is typed, or a key that is held on a slider, is one step.
    if (isCanvasEditableTarget(event.target)) return
    if (!event.repeat) session.beginUndoStep()
    // The answer is the name of the host's method to call, or nothing when the key is not an undo
    // key.
    const step = readUndoKey(event)
    if (!step) return
    event.preventDefault()
    session.host[step]()
  }

  return (
    <StageSessionContext value={session}>
      <Dialog open onOpenChange={onClose}>
        <FullscreenDialogContent
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // On a button, Space would press that instead of playing.
            event.preventDefault()
            if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
          }}
          onEscapeKeyDown={(event) => {
            // The path has to be read before it is cancelled below. So the first Escape drops a
            // path and keeps the dialog, and the next one may close it. During a video export, or
            // in an editable field, the dialog stays open as well.
            const { path, exportingPreview } = session.get()
            if (path || exportingPreview || isCanvasEditableTarget(event.target)) event.preventDefault()
            session.cancelMotionPath()
          }}
          onPointerDownCapture={session.beginUndoStep}
          onFocusCapture={({ target }) => isCanvasEditableTarget(target) && session.beginUndoStep()}
          onKeyDownCapture={press}
        >
          <div className="flex h-full flex-col select-none">
            <StageHeader title={title} />
            <div className="grid min-h-0 flex-1 grid-cols-[clamp(200px,17vw,260px)_minmax(0,1fr)_clamp(280px,22vw,340px)] grid-rows-1">
              <StageOutline worldCharacters={worldCharacters} />
              <StageView />
              <StageInspector panoramaOptions={panoramaOptions} />
            </div>
            {timelineOpen && <DirectorStageTimeline />}
          </div>
          <StageQuestions />
        </FullscreenDialogContent>
      </Dialog>
    </StageSessionContext>
  )
}
