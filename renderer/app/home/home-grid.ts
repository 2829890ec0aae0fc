import { useSyncExternalStore } from 'react'
import { COLLECTION_CARD_WIDTH, COLLECTION_GAP } from '../../foundation/page-chrome'

/** In pixels: room for the rail at the left, and a margin at the right. */
const SIDE_INSETS = 96 + 16
const MOST_WORLDS = 6

/** How many cards stand side by side. */
function getHomeGridColumnCount(): number {
  return Math.max(1, Math.floor((window.innerWidth - SIDE_INSETS + COLLECTION_GAP) / (COLLECTION_CARD_WIDTH + COLLECTION_GAP)))
}

export function useHomeGridColumnCount(): number {
  return useSyncExternalStore(onResize, getHomeGridColumnCount)
}

function onResize(listener: () => void): () => void {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

/** Two rows, with the card that creates a project, and the starter project's card while that isn't there. */
export function countHomeProjects(columns: number, hasStarterProject: boolean): number {
  return Math.max(0, 2 * columns - 1 - (hasStarterProject ? 0 : 1))
}

/** One row, with the card that creates a world. */
export function countHomeWorlds(columns: number): number {
  return Math.min(MOST_WORLDS, columns - 1)
}
