import type { ReactNode } from 'react'
import { createFeatureState } from './feature-state'
import { createSlot } from './slot'

/** The assistant's button in the toolbar. */
export const assistantTriggerSlot = createSlot<ReactNode>()

/** The assistant's panel lies where a node's panel would, which makes way for it. */
export const assistantComposerOpen = createFeatureState(false)
