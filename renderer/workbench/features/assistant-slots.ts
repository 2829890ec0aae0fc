import type { ReactNode } from 'react'
import { createFeatureState } from './feature-state'
import { createSlot } from './slot'

/** The assistant's button in the bar at the bottom of either view. */
export const assistantTriggerSlot = createSlot<ReactNode>()

/** The assistant's panel lies where a node's panel would, which makes way for it. */
export const assistantComposerOpen = createFeatureState(false)
