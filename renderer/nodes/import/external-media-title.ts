import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { findDuplicateName, trimEntityName } from '#schema/entity-names'

/** The file's name, with a number before its extension when another node has that name: "shot-1.mp4". */
export function createExternalMediaTitle(
  windows: readonly Pick<CanvasWindow, 'id' | 'title'>[],
  fileName: string,
  ignoredWindowId?: string,
): string {
  const named = windows.map(({ id, title }) => ({ id, name: title }))
  const isTaken = (title: string) => findDuplicateName(named, title, ignoredWindowId) !== undefined
  const name = trimEntityName(fileName)
  if (!isTaken(name)) return name
  const [, stem = name, extension = ''] = /^(.+)(\.[^.]+)$/.exec(name) ?? []
  let number = 1
  while (isTaken(`${stem}-${number}${extension}`)) number += 1
  return `${stem}-${number}${extension}`
}
