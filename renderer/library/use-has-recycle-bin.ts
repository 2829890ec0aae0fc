import { useQuery } from '@tanstack/react-query'
import { localStore } from './local-store'

/** Whether deleted projects and worlds can be brought back. Until that is known, nobody is told so. */
export function useHasRecycleBin(): boolean {
  const store = localStore()
  const { data } = useQuery({
    queryKey: ['local-workspace', 'has-recycle-bin'],
    queryFn: async () => (await store?.getLocalWorkspaceFolder())?.status !== undefined,
    staleTime: Infinity,
  })
  return data ?? false
}
