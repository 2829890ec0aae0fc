import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { BYOK_CAPABILITIES, type ByokCapability } from '#schema/generation/own-key-providers'
import type { WorkspaceNavigation } from './use-workspace-navigation'

/** Set from the moment that a screen sends the user to the keys until the settings are left. Each visit has its own number. */
export function useProviderSettingsVisit({ view, navigate }: WorkspaceNavigation) {
  const [visit, setVisit] = useState<{ number: number; capability: ByokCapability }>()
  if (visit && view.kind !== 'settings') setVisit(undefined)

  const latestNavigate = useRef(navigate)
  useLayoutEffect(() => {
    latestNavigate.current = navigate
  })
  const open = useCallback((wanted?: ByokCapability) => {
    // As a button's handler it gets the event.
    const capability = BYOK_CAPABILITIES.find((each) => each === wanted) ?? 'text'
    latestNavigate.current({ kind: 'settings' })
    setVisit((last) => ({ number: (last?.number ?? 0) + 1, capability }))
  }, [])
  return { visit, open }
}
