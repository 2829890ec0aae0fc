/*
 * Reads the recycle bin with React Query and changes it through two mutations, one that restores
 * and one that removes. All three go through ask, which looks up the local store at the time of
 * the call and rejects with NO_RECYCLE_BIN if there is none. Once a mutation has settled, it
 * invalidates the shared key prefix, so a mounted list is fetched again after success and failure
 * alike.
 */
import { type QueryClient, useMutation, useQuery } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { localStore } from '../../library/local-store'
import { projectQueryKeys } from '../../library/projects/project-query-keys'

const recycleBinQueryKey = ['local-workspace', 'recycle-bin'] as const

/** The message of every failure that says the program keeps no recycle bin. */
export const NO_RECYCLE_BIN = 'LOCAL_WORKSPACE_API_UNAVAILABLE'

/** Each visit reads the bin anew, and so does every new revision of the folder. */
export function useRecycleBinItemsQuery(revision: string | null, scopeKey: string) {
  const query = useQuery({
    queryKey: [...recycleBinQueryKey, scopeKey],
    queryFn: () => ask((store) => store.listLocalRecycleBinItems()),
    gcTime: 0,
  })
  const { refetch } = query
  // Starts with the revision of the first render, so the effect does not add a second fetch to the
  // one the query makes on mounting. Only a later change of revision calls refetch.
  const shown = useRef(revision)
  useEffect(() => {
    if (shown.current === revision) return
    shown.current = revision
    void refetch()
  }, [revision, refetch])
  return query
}

export function useRestoreRecycleBinItemsMutation() {
  return useMutation({
    // The Set drops repeated ids but keeps the order of first appearance, which matters because
    // parents are sent before their children: Film, Shot, Film becomes Film, Shot.
    mutationFn: (itemIds: readonly string[]) => ask((store) => store.restoreLocalRecycleBinItems([...new Set(itemIds)])),
    // Restored items turn up again among the projects and Worlds, so those queries are stale as
    // well, not just the bin's own.
    onSettled: (_result, _error, _ids, _context, { client }) => {
      readBinAgain(client)
      void client.invalidateQueries({ queryKey: projectQueryKeys.state })
      void client.invalidateQueries({ queryKey: ['local-store', 'worlds'] })
    },
  })
}

export function useRemoveRecycleBinItemsMutation() {
  return useMutation({
    mutationFn: ({ itemIds, skipSystemTrash }: { itemIds: readonly string[]; skipSystemTrash: boolean }) =>
      ask((store) => store.removeLocalRecycleBinItems({ itemIds: [...new Set(itemIds)], skipSystemTrash })),
    onSettled: (_result, _error, _removal, _context, { client }) => readBinAgain(client),
  })
}

const readBinAgain = (client: QueryClient) => void client.invalidateQueries({ queryKey: recycleBinQueryKey })

type Store = NonNullable<ReturnType<typeof localStore>>

/**
 * Being async, it turns the throw into a rejected promise, so a missing store reaches the query or
 * mutation as an ordinary error.
 */
async function ask<Answer>(question: (store: Store) => Promise<Answer>): Promise<Answer> {
  const store = localStore()
  if (!store) throw new Error(NO_RECYCLE_BIN)
  return question(store)
}
