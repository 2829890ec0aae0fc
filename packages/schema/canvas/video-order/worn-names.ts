import { splitFormName } from '../../entity-names'
import type { VideoGenerationRequest, VideoReference } from '../../generation/media-requests'
import { wholeName } from '../../prompts/mentions/asset-name-search'
import type { WorldBundle } from '../../records/world'

/**
 * The request as its model reads it. The clip's words name the looks in whose place others are worn: "Ann (rain cape)" would have a cape drawn over
 * the coat of the picture. "Ann" alone fits every look.
 */
export function nameWornLooks(
  request: VideoGenerationRequest,
  wornLooks: ReadonlyMap<string, string>,
  world: WorldBundle | null,
): VideoGenerationRequest {
  const { prompt, referenceMedia = [], referenceImages } = request
  const nameOf = (entityId: string) => world?.characters.find(({ id }) => id === entityId)?.name ?? ''
  const names = [...wornLooks].flatMap(([entityId, shownId]) => {
    const [written, shown] = [nameOf(entityId), nameOf(shownId)]
    const isHeard = referenceMedia.some(({ worldEntityId }) => worldEntityId === entityId)
    const tellsOtherLook = shown !== '' && splitFormName(written) !== undefined && !shown.startsWith(written)
    return tellsOtherLook && !isHeard ? { written: new RegExp(wholeName(written), 'gu'), shown } : []
  })
  if (names.length === 0) return request
  const call = (text: string) => names.reduce((told, { written, shown }) => told.replace(written, () => shown), text)
  const callReference = (reference: VideoReference): VideoReference => {
    const fields = (['label', 'referenceName', 'mentionText', 'speakerName'] as const).filter((field) => reference[field])
    return { ...reference, ...Object.fromEntries(fields.map((field) => [field, call(reference[field]!)])) }
  }
  return {
    ...request,
    prompt: call(prompt),
    referenceMedia: referenceMedia.map(callReference),
    ...(referenceImages && { referenceImages: referenceImages.map(callReference) }),
  }
}
