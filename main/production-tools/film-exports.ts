import { setTimeout as pause } from 'node:timers/promises'
import type { LocalStore } from '../store'
import type { NodeTarget } from './canvas/project-canvas'

export interface FilmExport<Result extends object = object> {
  id: string
  exportPath: string | undefined
  /** Tells this cut of the film from another. */
  film: string
  result: Promise<Result>
  hasEnded: boolean
}

interface Waiting {
  waitSeconds: number | undefined
  callerHasGone: AbortSignal
  /** What is answered while the film isn't ready. */
  underWay: object
  /** Where a further caller wants the film, too. */
  copyOut?: (film: object) => Promise<object>
}

const exportsByStore = new WeakMap<LocalStore, Map<string, FilmExport>>()

/** Those that are rendering, and those whose end no agent has heard of: a film takes longer than many clients wait. */
export function filmExports(store: LocalStore, { projectId, windowId }: NodeTarget) {
  const exports = exportsByStore.get(store) ?? new Map<string, FilmExport>()
  exportsByStore.set(store, exports)
  const key = `${projectId}/${windowId}`
  return {
    find: () => exports.get(key),
    forget: () => void exports.delete(key),
    start(film: FilmExport): FilmExport {
      exports.set(key, film)
      // Its node tells how it ended.
      film.result.catch(() => {}).finally(() => (film.hasEnded = true))
      return film
    },
    async collect({ result, id }: FilmExport, { waitSeconds, callerHasGone, underWay, copyOut }: Waiting): Promise<object> {
      const copied = copyOut ? result.then(copyOut) : result
      let isOver = true
      try {
        if (waitSeconds === undefined) return await copied
        copied.catch(() => {})
        const answer = await Promise.race([copied, pause(waitSeconds * 1000, underWay, { ref: false })])
        isOver = answer !== underWay
        return answer
      } finally {
        if (isOver && !callerHasGone.aborted && exports.get(key)?.id === id) exports.delete(key)
      }
    },
  }
}
