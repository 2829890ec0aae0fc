import type { MediaGenerationRequest, VideoGenerationRequest } from '#schema/generation/media-requests'
import type { ByokKeyStore } from '../provider-keys'
import type { LocalStore } from '../store'
import type { CloudGeneration, OwnKeyMediaAdapters } from './workers'

/** What the routes of images and videos choose among. */
export interface RouteServices {
  store: LocalStore
  keys: Pick<ByokKeyStore, 'getRouting' | 'getMediaProviderConfig' | 'orderedVideos'>
  adapters: OwnKeyMediaAdapters
  cloud: CloudGeneration
  /** In seconds, to two decimals. Throws for a file that can't be read. */
  readDuration(filePath: string): Promise<number>
  /** Drops the reference audio, or trims it to what the models accept. */
  prepareReferenceAudio(request: VideoGenerationRequest): Promise<VideoGenerationRequest>
}

/** Records with a request for the user's own provider whose result it will be. */
export function stampOwnKeyOwnership<Request extends MediaGenerationRequest>(store: LocalStore, request: Request): Request {
  const ownership = store.resolveGenerationOwnership(request.workspaceId, 'local_byok')
  return {
    ...request,
    workspaceId: ownership.workspaceId,
    generationSource: { ...request.generationSource, ...ownership, executionMode: 'local_byok' },
  }
}

/** Whether the protocol is one that the media-protocol adapter speaks, with a catalogue of models of its own. */
export function isCatalogueProtocol(protocol: string | undefined): protocol is 'openrouter' | 'aipai' {
  return protocol === 'openrouter' || protocol === 'aipai'
}
