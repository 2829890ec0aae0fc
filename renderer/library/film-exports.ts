import { createStore, useStore } from 'zustand'
import { isAgentExportId } from '#schema/canvas/composition/composition-record'
import type { RunningExportIds } from '#schema/canvas/interrupted-composition'
import type { Translate } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'

/** How much of each film has been made, from 0 to 1. Exports go on when their project is left. */
const running = createStore<Readonly<Record<string, number>>>(() => ({}))

export const noteExportShare = (id: string, share: number): void => running.setState({ [id]: share })

export const noteExportEnd = (id: string): void => running.setState(({ [id]: _ended, ...others }) => others, true)

export const isExportRunning = (id: unknown): boolean => typeof id === 'string' && id in running.getState()

/** Must not be taken for interrupted ones when their project is opened again. */
export const runningExportIds: RunningExportIds = { has: (id) => isExportRunning(id) || isAgentExportId(id) }

/** Nothing for an export that doesn't run, or that an agent has begun. */
export const useExportShare = (id: string | undefined) => useStore(running, (exports) => (id === undefined ? undefined : exports[id]))

/** Never all of it: once the pictures are made, sound and saving take a moment. */
export const formatExportShare = (share: number, t: Translate): string =>
  interpolateMessage(t('canvas.compositionDialog.composing'), { percent: Math.min(99, Math.floor(share * 100)) })
