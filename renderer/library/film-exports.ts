import { createStore, useStore } from 'zustand'
import { type CompositionData, isAgentExportId, readExportHistory } from '#schema/canvas/composition/composition-record'
import type { RunningExportIds } from '#schema/canvas/interrupted-composition'
import type { Translate } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { localStore } from './local-store'

interface FilmExport {
  projectId: string
  film: string
  /** How much of it has been made, from 0 to 1. */
  share: number
}

/** Exports go on when their project is left. */
const running = createStore<Readonly<Record<string, FilmExport>>>(() => ({}))

export const noteExportStart = (id: string, film: Omit<FilmExport, 'share'>): void => running.setState({ [id]: { ...film, share: 0 } })

export const noteExportShare = (id: string, share: number): void =>
  running.setState((exports) => (exports[id] ? { [id]: { ...exports[id], share } } : exports))

export const noteExportEnd = (id: string): void => running.setState(({ [id]: _ended, ...others }) => others, true)

export const cancelExport = (id: string): void => void localStore()?.cancelVideoComposition(id)

const isExportRunning = (id: unknown): boolean => typeof id === 'string' && id in running.getState()

/** Must not be taken for interrupted ones when their project is opened again. */
export const runningExportIds: RunningExportIds = { has: (id) => isExportRunning(id) || isAgentExportId(id) }

/** An edit lets go of the film's running export, which goes on all the same. Nothing for one that an agent has begun. */
export const findRunningExport = ({ exportHistory }: CompositionData, exports = running.getState()) =>
  readExportHistory(exportHistory).find(({ id }) => id in exports)

export function useRunningExport(film: CompositionData): { id: string; share: number } | undefined {
  const exports = useRunningExports()
  const id = findRunningExport(film, exports)?.id
  return id === undefined ? undefined : { id, share: exports[id]!.share }
}

/** Nothing for an export that doesn't run, or that an agent has begun. */
export const useExportShare = (id: string | undefined) =>
  useStore(running, (exports) => (id === undefined ? undefined : exports[id]?.share))

export const useRunningExports = () => useStore(running)

/** Never all of it: once the pictures are made, sound and saving take a moment. */
export const exportPercent = (share: number) => Math.min(99, Math.floor(share * 100))

export const formatExportShare = (share: number, t: Translate): string =>
  interpolateMessage(t('canvas.compositionDialog.composing'), { percent: exportPercent(share) })
