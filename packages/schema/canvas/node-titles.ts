import type { CanvasWindow } from './canvas-document'
import { findDuplicateName, normalizeNameKey } from '../entity-names'

/** Titles are unique among the nodes of one type. */
export function findDuplicateWindowTitle(windows: readonly CanvasWindow[], type: string, name: string, excludedId?: string): boolean {
  const siblings = windows.filter((window) => window.type === type).map(({ id, title }) => ({ id, name: title }))
  return findDuplicateName(siblings, name, excludedId) !== undefined
}

/** Counts on from the title: "Harbour 2" after "Harbour", "Harbour 10" after "Harbour 9". */
export function createUniqueNodeTitle(title: string, type: string, windows: readonly CanvasWindow[], excludedId?: string): string {
  const trimmed = title.trim()
  // Numbers with more digits are dates and the like.
  const [, root = trimmed, last = '1'] = /^(.+?)\s+(\d{1,9})$/su.exec(trimmed) ?? []
  const siblings = windows.filter((window) => window.type === type && window.id !== excludedId)
  const taken = new Set(siblings.map((window) => normalizeNameKey(window.title)))
  let number = Number(last) + 1
  while (taken.has(normalizeNameKey(`${root} ${number}`))) number += 1
  return `${root} ${number}`
}
