import { useQuery } from '@tanstack/react-query'
import { accountService } from './account-service'

/** False where the program knows no cloud service, so that nobody can sign in. Undefined until the main process has said. */
export function useCloudConfigured(): boolean | undefined {
  return useQuery({
    queryKey: ['cloud-configured'],
    // A question that fails is no reason to turn anybody away.
    queryFn: async () =>
      accountService()
        ?.isCloudConfigured()
        .catch(() => true) ?? true,
    staleTime: Infinity,
  }).data
}
