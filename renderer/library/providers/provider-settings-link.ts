import { createContext, useContext } from 'react'
import type { ByokCapability } from '#schema/generation/own-key-providers'

export const ProviderSettingsLink = createContext<(capability?: ByokCapability) => void>(() => {})

/** Opens the settings where keys are entered, at the capability that lacks one. "Back" there returns to the caller's view. */
export const useOpenProviderSettings = () => useContext(ProviderSettingsLink)
