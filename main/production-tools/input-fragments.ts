import { z } from 'zod'
import { GENERATION_MODES } from '#schema/generation/media-requests'
import { mapShotTexts } from '#schema/production/generated-script'
import {
  SHOT_GENERATION_DEPENDENCY_MODES,
  SHOT_MUSIC_MODES,
  SHOT_TRANSITION_TYPES,
  VIDEO_ASPECT_RATIO_IDS,
} from '#schema/production/shots/shot-generation-contract'
import { WORLD_ASSET_KINDS } from '#schema/records/world'

// One field has the same rules in every tool.

export const id = z.string().trim().min(1).max(500)
export const text = z.string().trim().min(1)
export const blobHash = z.string().regex(/^sha256:[0-9a-f]{64}$/)
export const jsonObject = z.record(z.string(), z.unknown())
export const locale = z.enum(['zh', 'en']).optional().describe('Language of the answer.')
export const videoAspectRatio = z.enum(VIDEO_ASPECT_RATIO_IDS)
export const assetKind = z.enum(WORLD_ASSET_KINDS)
export const entityStatus = z.enum(['draft', 'ready'])
export const expectedRevision = z.int().min(0).describe('The canvas revision that you last read.')

/** Many clients give a call up after a minute. */
export const MAX_WAIT_SECONDS = 50
export const waitSeconds = z.number().min(0).max(MAX_WAIT_SECONDS)

export const generationMode = z
  .enum(GENERATION_MODES)
  .optional()
  .describe('Who pays: "cloud" credits or the user\'s own keys. Omit to follow the desktop setting.')

export const operationId = z
  .string()
  .regex(/^[\w.:-]{1,200}$/)
  .optional()
  .describe('An id of your choice for this order. Repeat the call with it when you got no answer; take a new one only for another take.')

// A misspelled part would otherwise leave the clip as it was.
const boundary = z.strictObject({ type: z.enum(SHOT_TRANSITION_TYPES), motif: z.string(), anchorId: z.string() }).partial()

/** `completeContract` fills in the rest. */
export const generationContract = z
  .strictObject({
    audio: z.strictObject({ speech: z.boolean(), ambience: z.boolean(), foley: z.boolean(), music: z.enum(SHOT_MUSIC_MODES) }).partial(),
    continuity: z.strictObject({ incomingState: z.string(), outgoingState: z.string() }).partial(),
    transition: z.strictObject({ incoming: boundary, outgoing: boundary }).partial(),
    dependency: z.enum(SHOT_GENERATION_DEPENDENCY_MODES).describe('Only "independent" needs no continuity reference.'),
  })
  .partial()
  .describe('The parts that matter; the others stay.')

export const promptContext = z
  .object({
    ...mapShotTexts(() => z.string()),
    storyTitle: z.string(),
    cameraAngle: z.string(),
    composition: z.string(),
    stylePrompt: z.string(),
    styleNegativePrompt: z.string(),
    spatialBlocking: z.string(),
    acceptanceCriteria: z.string(),
    expectedCharacterNames: z.array(z.string()),
    physicalConstraints: z.array(z.string()),
  })
  .partial()
