import { QueryClientProvider } from '@tanstack/react-query'
import { type ReactNode, useEffect } from 'react'
import { invalidateStoredContent, queryClient } from './query-cache'

export function QueryCacheProvider({ children }: { children: ReactNode }) {
  useEffect(() => window.tovan?.localStore.onDidChange(({ scope }) => invalidateStoredContent(scope)), [])
  return <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
}
