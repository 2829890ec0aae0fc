import { QueryClient } from '@tanstack/react-query'
import type { LocalStoreScope } from '#schema/records/local-store-change'

/** What must be read again after stored content has changed. The keys are the beginnings of query keys. */
const STALE_KEYS: { readonly [Scope in LocalStoreScope]?: readonly string[][] } = {
  projects: [['local-store', 'projects']],
  settings: [['local-store', 'projects'], ['settings']],
  worlds: [['local-store', 'worlds']],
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

/** Everything that the page has read. Most of it lies on this computer, so it is read without a network, too. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false },
    mutations: { networkMode: 'always' },
  },
})

export function invalidateStoredContent(scope: LocalStoreScope): void {
  for (const queryKey of STALE_KEYS[scope] ?? []) void queryClient.invalidateQueries({ queryKey })
}
