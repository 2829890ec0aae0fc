/*
 * Gives its children the shared query client and passes changes of the local store to
 * `noteStoredChange`, if `window.tovan` exists.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { type ReactNode, useEffect } from 'react'
import { noteStoredChange, queryClient } from './query-cache'

export function QueryCacheProvider({ children }: { children: ReactNode }) {
  useEffect(() => window.tovan?.localStore.onDidChange(noteStoredChange), [])
  return <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
}
