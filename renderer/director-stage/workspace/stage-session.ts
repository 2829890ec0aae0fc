import { createStore } from 'zustand'
import { createId } from '#schema/canvas/create-id'
import { clamp } from '#schema/record-reading'
import { isSameTarget } from '../timeline/keyframes'
import { createCaptureActions } from './capture-actions'
import { createCastActions } from './cast-actions'
import { createTimelineActions } from './timeline-actions'
import { FIRST_WORKSPACE_STATE, findPosed, holdsPlayhead, type SessionCore, type StageHost } from './workspace-state'

export type StageSession = ReturnType<typeof createStageSession>

/** The state of one stage's workspace, and everything that can be done in it. */
export function createStageSession(host: StageHost) {
  const store = createStore(() => FIRST_WORKSPACE_STATE)
  const { getState: get, setState: set } = store
  let stepId = createId('history')

  const core: SessionCore = {
    ...{ host, get, set },
    commit: (data) => data === host.read() || host.write(data, stepId),
    select(target) {
      if (!target || !isSameTarget(target, get().selected)) set({ selected: target, path: undefined })
    },
    seek(time) {
      if (!holdsPlayhead(get())) set({ timelineTime: clamp(time, 0, host.read().timeline.duration) })
    },
  }

  /** Undo and other writers can take away what is selected, and shorten the timeline. */
  function followStage() {
    const { selected, timelineTime } = get()
    const { object, camera } = findPosed(host.read(), selected, 0)
    if (selected && !object && !camera) core.select(undefined)
    if (timelineTime > host.read().timeline.duration) core.seek(timelineTime)
  }

  return {
    store,
    ...core,
    ...createCastActions(core),
    ...createTimelineActions(core),
    ...createCaptureActions(core),
    /** What is committed from now on is undone together, however many values a slider reports on its way. */
    beginUndoStep: () => void (stepId = createId('history')),
    /** Answers how to close. The selection and pending captures stay for the next time. */
    open: () => {
      followStage()
      const stop = host.subscribe(followStage)
      return () => {
        stop()
        set({ playing: false, timelineTime: 0, timelineOpen: false, path: undefined, question: undefined, capturePreview: undefined })
      }
    },
  }
}
