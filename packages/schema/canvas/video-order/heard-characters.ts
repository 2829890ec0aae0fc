import type { CanvasDocument } from '../canvas-document'
import { listOnlyHeardCharacters } from '../generation-inputs/index'
import type { VideoGenerationData } from '../node-data'

/** The characters of whom nothing but the voice is sent. Earlier orders had their pictures, too. */
export function findHeardCharacters(data: VideoGenerationData, document: Pick<CanvasDocument, 'windows'>): string[] | undefined {
  const entityIds = listOnlyHeardCharacters(data, document)
  return entityIds.length > 0 ? entityIds : undefined
}
