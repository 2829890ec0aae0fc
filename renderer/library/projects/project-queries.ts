/*
 * Reads the project list and both ids as one cached value, under the key that imports invalidate.
 */
import { useQuery } from '@tanstack/react-query'
import { projectQueryKeys } from './project-query-keys'
import { loadProjectState } from './stored-projects'

export function useProjectStateQuery() {
  return useQuery({ queryKey: projectQueryKeys.state, queryFn: () => loadProjectState() })
}
