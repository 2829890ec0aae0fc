import type { ComponentType } from 'react'
import type { NodeCards } from '../node-types/module-definition'
import type { SlotFill } from './slot'

/** All that a feature brings to the open project. Each has one line in `project-page/features.ts`. */
export interface CanvasFeature {
  /** They replace the plain cards of these types. */
  cards?: NodeCards
  /** Mounted while the project is open, in both views: its dialogs, and its runners and listeners as effects. */
  Layer?: ComponentType
  /** Lies over the canvas while the canvas is shown: panels and bars that follow a node. */
  CanvasLayer?: ComponentType
  fills?: readonly SlotFill[]
}

export const cardsOf = (features: readonly CanvasFeature[]): NodeCards => Object.assign({}, ...features.map(({ cards }) => cards))
