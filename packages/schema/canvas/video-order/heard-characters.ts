import type { CanvasDocument } from '../canvas-document'
import { findVideoSourceShot, listOnlyHeardCharacters } from '../generation-inputs/index'
import type { VideoGenerationData } from '../node-data'

/** The characters whose pictures only come with their voices. Nobody counts as that in a prompt that the user has written. */
export function findHeardCharacters(data: VideoGenerationData, document: Pick<CanvasDocument, 'windows'>): string[] | undefined {
  if (data.promptSource === 'user' || findVideoSourceShot(data, document)?.shot.finalPromptSource === 'user') return undefined
  const entityIds = listOnlyHeardCharacters(data, document)
  return entityIds.length > 0 ? entityIds : undefined
}
