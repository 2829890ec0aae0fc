import { stat } from 'node:fs/promises'
import type { VideoReference } from '#schema/generation/media-requests'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { indexVideoReferences } from '#schema/prompts/video/video-reference-bindings'
import { isVoiceReference } from '#schema/prompts/video/voice-locks'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { compactJsonObject } from '../generated-assets'
import { toWebAddress } from '../provider-http'
import { prepareKieReferenceAudio } from '../references/reference-audio'
import {
  distinctReferences,
  inferReferenceMediaKind,
  type KindedReference,
  mimeTypeFromFileName,
  orderByKind,
  pathReader,
  referenceUse,
} from '../references/reference-media'
import {
  MAX_REFERENCE_UPLOAD_BYTES,
  type ReferenceUploader,
  type ReferenceUploadInput,
  referenceTooLarge,
  resolveReferenceUrls,
} from '../references/reference-upload'
import { KieVideoProviderError } from './kie-errors'
import { logKie } from './kie-stages'

export type ResolvedReference = KindedReference & { url: string }

const MAX_REFERENCE_MEDIA = 15
const DROPPED_FIELDS = new Set(['worldAttachmentId', 'worldEntityRevision'])

export function normalizeKieVideoReferences(references: readonly VideoReference[]): VideoReference[] {
  const usable = references.map((reference) => ({ ...trimFields(reference), url: toWebAddress(reference.url) }))
  return distinctReferences(usable, referenceUse).slice(0, MAX_REFERENCE_MEDIA)
}

function trimFields(reference: VideoReference): VideoReference {
  // A picture shows what its summary says. A voice is told to sound as old as the speaker.
  const isDropped = (field: string) => DROPPED_FIELDS.has(field) || (field === 'performanceSummary' && !isVoiceReference(reference))
  const fields = Object.entries(reference).map(
    ([field, value]: [string, unknown]) => [field, typeof value === 'string' ? value.trim() : value] as const,
  )
  return Object.fromEntries(fields.filter(([field, value]) => value !== '' && !isDropped(field)))
}

/** With addresses that a provider can read, in the order in which they are sent. Nothing is uploaded unless all are usable. */
export async function resolveKieReferenceMediaUrls(
  references: readonly VideoReference[],
  store: LocalStore,
  uploader: ReferenceUploader,
): Promise<ResolvedReference[]> {
  const kinded: KindedReference[] = []
  const entries: (string | ReferenceUploadInput)[] = []
  for (const reference of references) {
    const entry = reference.blobHash ? await prepareLocalReferenceMedia(reference, reference.blobHash, store) : reference.url
    if (!entry) continue
    entries.push(entry)
    kinded.push({ ...reference, mediaKind: typeof entry === 'string' ? inferReferenceMediaKind(reference) : entry.kind })
  }
  const urls = await resolveReferenceUrls(entries, uploader)
  return orderByKind(kinded.map((reference, index) => ({ ...reference, url: urls[index]! })))
}

async function prepareLocalReferenceMedia(reference: VideoReference, blobHash: string, store: LocalStore): Promise<ReferenceUploadInput> {
  const file = store.blobs.getAssetFile(blobHash)
  if (!file) throw new KieVideoProviderError(`Reference media ${blobHash} is not available in the local asset store.`)
  const { filePath } = file
  const storedType = normalizeMimeType(file.mimeType) ?? mimeTypeFromFileName(file.fileName)
  const kind = inferReferenceMediaKind(reference, file.fileName, storedType)
  if (!storedType?.startsWith(`${kind}/`)) throw new KieVideoProviderError(`Reference asset ${blobHash} is not valid ${kind} media.`)
  const { size } = await stat(filePath)
  const limit = MAX_REFERENCE_UPLOAD_BYTES[kind]
  if (size > limit) throw referenceTooLarge(reference, file.fileName, limit)
  const cut = kind === 'audio' ? await prepareKieReferenceAudio(filePath) : null
  if (!cut && size < 1000) throw new KieVideoProviderError(`Reference media ${blobHash} was unexpectedly small.`)
  if (cut) logKie('video', 'info', 'uploadReferenceAudio:normalized', { blobHash, originalDurationSeconds: cut.sourceSeconds })
  const mimeType = cut ? 'audio/mpeg' : storedType
  const fileName = `tovan-${kind}-${blobHash.replace(/[^\w-]+/g, '-')}${extensionFromMimeType(mimeType)}`
  return { kind, mimeType, fileName, ...(cut ? { data: cut.data } : { blobHash, currentPath: pathReader(store, file) }) }
}

/** Stored with the result: which marker of the prompt stood for what. */
export function createKieReferenceManifest(references: readonly KindedReference[]): JsonRecord[] {
  return indexVideoReferences(references, 'spaced').map(({ marker, reference }) => {
    const { mediaKind, continuityBoundary, blobHash, sourceKind, speakerName, voiceProfileName, voiceGender } = reference
    const role = reference.referenceRole ?? 'reference'
    const name = reference.referenceName ?? reference.label ?? reference.mentionText
    return compactJsonObject({
      marker,
      mediaKind,
      role,
      continuityBoundary,
      name,
      blobHash,
      sourceKind,
      speakerName,
      voiceProfileName,
      voiceGender,
    })
  })
}
