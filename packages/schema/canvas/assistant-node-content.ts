import { canonicalJson } from '../canonical-json'
import type { CanvasWindow } from './canvas-document'
import { TRANSIENT_FIELDS } from './transient-fields'

/** The text by whose hash both processes tell whether a selected node is still the one that the user saw. */
export function assistantNodeContent({ type, title, data }: Partial<Pick<CanvasWindow, 'type' | 'title' | 'data'>>): string {
  return canonicalJson({ type, title, data }, TRANSIENT_FIELDS)
}
