import { focusManager, type Query, QueryClient } from '@tanstack/react-query'
import type { LocalStoreChange, LocalStoreScope } from '#schema/records/local-store-change'

/** What must be read again after stored content has changed. The keys are the beginnings of query keys. */
const STALE_KEYS: { readonly [Scope in LocalStoreScope]?: readonly string[][] } = {
  projects: [['local-store', 'projects']],
  // What is queued on a canvas is under way while that one is open.
  settings: [['local-store', 'projects'], ['settings'], ['local-store', 'worlds', 'generation-states']],
  worlds: [['local-store', 'worlds']],
  picture_runs: [['local-store', 'worlds', 'generation-states']],
  draft_assets: [['local-store', 'worlds']],
  shows: [
    ['local-store', 'production'],
    ['local-store', 'shots'],
  ],
  episodes: [
    ['local-store', 'production'],
    ['local-store', 'shots'],
  ],
  shots: [
    ['local-store', 'production'],
    ['local-store', 'shots'],
  ],
}

/** The covers of projects and worlds. The id of what they show comes next in the key. */
export const coverQueryKeys = {
  projects: ['local-store', 'projects', 'preview-images'] as const,
  worlds: ['local-store', 'worlds', 'summary-preview'] as const,
}

/** Long enough for the changes that one action makes, too short to be seen. */
const BURST_MS = 50

/** Everything that the page has read. Most of it lies on this computer, so it is read without a network, too. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false },
    mutations: { networkMode: 'always' },
  },
})

// The library only follows whether the page is visible, and a window beside this one, such as that of a payment, leaves it so.
focusManager.setEventListener((tellFocus) => {
  const listener = () => tellFocus()
  const events = ['visibilitychange', 'focus']
  for (const name of events) addEventListener(name, listener)
  return () => {
    for (const name of events) removeEventListener(name, listener)
  }
})

type Change = Omit<LocalStoreChange, 'occurredAt'>

/** A reading that takes longer keeps no other waiting. */
const READING_MS = 1000

let burst: Change[] = []
let isReading = false

/**
 * Has the changed content read again, once for all changes of a moment. What changes during that waits for it: of a large World
 * whose assets come back one by one, the page would read each state, and keep the program from the next asset.
 */
export function noteStoredChange(change: Change): void {
  burst.push(change)
  if (burst.length === 1 && !isReading) setTimeout(readAgain, BURST_MS)
}

/** Whether something else that has come from the store may already tell of a change that this reading doesn't know. */
export function isReadAgain(queryKey: readonly string[]): boolean {
  const isStale = burst.some(({ scope }) => STALE_KEYS[scope]?.some((key) => key.every((part, at) => part === queryKey[at])))
  return isStale || queryClient.getQueryState(queryKey)?.fetchStatus === 'fetching'
}

async function readAgain(): Promise<void> {
  const changes = burst
  burst = []
  isReading = true
  const start = performance.now()
  const readings = [...new Set(changes.map((change) => change.scope))].flatMap((scope) => {
    // No setting is part of a cover.
    const predicate = isConcerned(scope === 'settings' ? [] : changes.filter((change) => change.scope === scope))
    return (STALE_KEYS[scope] ?? []).map((queryKey) => queryClient.invalidateQueries({ queryKey, predicate }))
  })
  await Promise.race([Promise.all(readings), new Promise((resolve) => setTimeout(resolve, READING_MS))])
  isReading = false
  // As long a pause as the reading took leaves the program half of its time.
  if (burst.length > 0) setTimeout(readAgain, Math.max(BURST_MS, performance.now() - start))
}

/** A cover takes a whole canvas or world to read, so that those of other projects and worlds stay as they are. */
function isConcerned(changes: readonly Change[]): (query: Pick<Query, 'queryKey'>) => boolean {
  const projectIds = changedIds(changes.map(({ projectId, projectIds = projectId && [projectId] }) => projectIds || null))
  const worldIds = changedIds(changes.map(({ worldId, worldIds = worldId && [worldId] }) => worldIds || null))
  return ({ queryKey: [, , family, id] }) => {
    if (family === coverQueryKeys.projects[2]) return projectIds?.has(id) ?? true
    if (family === coverQueryKeys.worlds[2]) return worldIds?.has(id) ?? true
    return true
  }
}

/** Null when a change tells no ids, which stands for all of them. */
function changedIds(lists: readonly (readonly string[] | null)[]): ReadonlySet<unknown> | null {
  return lists.includes(null) ? null : new Set(lists.flatMap((ids) => ids ?? []))
}
