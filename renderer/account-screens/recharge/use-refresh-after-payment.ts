import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { cloudGenerationAccountQueryKey } from '../../generation-controls'

/** Brings the new credits to every place that shows a balance. For a component that lives as long as its account is signed in. */
export function useRefreshAfterPayment(): () => Promise<void> {
  const client = useQueryClient()
  const isSignedIn = useRef(false)
  useEffect(() => {
    isSignedIn.current = true
    return () => void (isSignedIn.current = false)
  }, [])

  return async () => {
    // An older answer must not overwrite the forced one.
    await client.cancelQueries({ queryKey: cloudGenerationAccountQueryKey })
    try {
      const account = await window.tovan?.capabilities.getCloudGenerationAccount(true)
      if (isSignedIn.current) client.setQueryData(cloudGenerationAccountQueryKey, account)
    } finally {
      if (isSignedIn.current) await client.invalidateQueries({ queryKey: ['account'] })
    }
  }
}
