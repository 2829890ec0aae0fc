import type { ComponentType } from 'react'
import { createSlot } from './slot'

// Controls that higher floors put into the bar above the selected node. One that has nothing to offer draws nothing.

type NodeBarControls = ComponentType<{ windowId: string }>

/** For every script node: writing the script, its assets and its prompts. */
export const scriptStepsBarSlot = createSlot<NodeBarControls>()

/** For a node that holds a script: making its shot videos, or stopping them. */
export const scriptVideosBarSlot = createSlot<NodeBarControls>()

/** For every video node: the guide board of the shot that it is linked to. */
export const guideBoardBarSlot = createSlot<NodeBarControls>()

/** For a text node with text: writing a script from it. */
export const scriptFromTextBarSlot = createSlot<NodeBarControls>()
