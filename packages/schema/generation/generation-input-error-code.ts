/** The first that matches counts. */
const PATTERNS = [
  [/asset [\w-]+ has not been uploaded yet/i, 'GENERATION_REFERENCE_NOT_READY'],
  [/aspect ratio must be between 0\.4 and 2\.5/i, 'GENERATION_MEDIA_ASPECT_RATIO_INVALID'],
  [/(?:width|height) must be between 300\s*px and 6000\s*px/i, 'GENERATION_MEDIA_DIMENSIONS_INVALID'],
  [/(?:the specified )?asset [\w-]+ (?:is |was )?not found/i, 'GENERATION_REFERENCE_NOT_FOUND'],
  // The studio's own words, before it orders anything.
  [/unavailable locally|not available (?:locally|in the local asset store)/i, 'GENERATION_REFERENCE_NOT_FOUND'],
  [/provider asset [\w-]+ entered terminal status (?:failed|error|rejected|deleted)/i, 'GENERATION_REFERENCE_PROCESSING_FAILED'],
  [/duration_seconds.*must be at least/i, 'GENERATION_DURATION_TOO_SHORT'],
  [/duration_seconds.*must be at most/i, 'GENERATION_DURATION_TOO_LONG'],
  [/unsupported resolution/i, 'GENERATION_RESOLUTION_UNSUPPORTED'],
  [/unsupported aspect ratio|aspect_ratio must/i, 'GENERATION_ASPECT_RATIO_UNSUPPORTED'],
  [/invalid generation aspect ratio/i, 'GENERATION_ASPECT_RATIO_INVALID'],
  [/unsupported model_id/i, 'GENERATION_MODEL_UNSUPPORTED'],
  [/prompt or source_text is required/i, 'GENERATION_PROMPT_REQUIRED'],
  [/audio total duration|reference audio must total/i, 'GENERATION_AUDIO_REFERENCE_DURATION_EXCEEDED'],
  [/reference video must total/i, 'GENERATION_VIDEO_REFERENCE_DURATION_EXCEEDED'],
] as const

export const generationInputMessages: Record<(typeof PATTERNS)[number][1], string> = {
  GENERATION_REFERENCE_NOT_READY: 'A reference asset has not finished uploading.',
  GENERATION_MEDIA_ASPECT_RATIO_INVALID: 'Reference media must have an aspect ratio between 0.4 and 2.5.',
  GENERATION_MEDIA_DIMENSIONS_INVALID: 'Reference media must have width and height between 300 and 6000 pixels.',
  GENERATION_REFERENCE_NOT_FOUND: 'A reference asset no longer exists.',
  GENERATION_REFERENCE_PROCESSING_FAILED: 'The provider could not process a reference asset.',
  GENERATION_DURATION_TOO_SHORT: "The requested duration is below the selected model's minimum.",
  GENERATION_DURATION_TOO_LONG: "The requested duration is above the selected model's maximum.",
  GENERATION_RESOLUTION_UNSUPPORTED: 'The selected model does not offer this resolution.',
  GENERATION_ASPECT_RATIO_UNSUPPORTED: 'The selected model does not offer this aspect ratio.',
  GENERATION_ASPECT_RATIO_INVALID: 'The aspect ratio is malformed.',
  GENERATION_MODEL_UNSUPPORTED: 'The service does not know the selected model.',
  GENERATION_PROMPT_REQUIRED: 'A prompt or a source text is required.',
  GENERATION_AUDIO_REFERENCE_DURATION_EXCEEDED: "The reference audio is longer in total than the selected model's limit.",
  GENERATION_VIDEO_REFERENCE_DURATION_EXCEEDED: "The reference videos are longer in total than the selected model's limit.",
}

/** Which part of a generation's input a provider has refused, read from its message. */
export function generationInputErrorCode(message: string): string | undefined {
  return PATTERNS.find(([pattern]) => pattern.test(message))?.[1]
}
