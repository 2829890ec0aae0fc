import { useQuery } from '@tanstack/react-query'
import { queryClient } from '../query-cache'
import { accountService } from './account-service'

const QUESTION = {
  queryKey: ['cloud-configured'],
  queryFn: async () => (await accountService()?.isCloudConfigured()) ?? true,
  staleTime: Infinity,
}

/** False once the main process has said that it knows no cloud service. Nobody can sign in then. */
export function useCloudConfigured(): boolean {
  return useQuery(QUESTION, queryClient).data !== false
}
