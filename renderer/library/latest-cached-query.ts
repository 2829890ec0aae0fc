import type { QueryClient } from '@tanstack/react-query'

/**
 * Finds what was last read of something, by the id that stands behind the prefix in the query keys. The cache is gone through
 * once, with the first question.
 */
export function createLatestCachedQueryLookup<Data>(cache: QueryClient, prefix: readonly string[]): (id: string) => Data | undefined {
  let latest: Map<unknown, { data: unknown; dataUpdatedAt: number }> | undefined
  const collect = () => {
    const found: NonNullable<typeof latest> = new Map()
    for (const { queryKey, state } of cache.getQueryCache().findAll({ queryKey: prefix })) {
      const id = queryKey[prefix.length]
      const known = found.get(id)
      if (state.data !== undefined && (!known || state.dataUpdatedAt > known.dataUpdatedAt)) found.set(id, state)
    }
    return found
  }
  return (id) => (latest ??= collect()).get(id)?.data as Data | undefined
}
