import { type JsonRecord, readString, toText } from '#schema/record-reading'

/** The prompt that the provider really got for an image that has just arrived. */
export function resolveGeneratedImageSubmittedPrompt(
  { prompt, generationSource: source }: { prompt?: string | null | undefined; generationSource?: JsonRecord | null | undefined },
  fallbackPrompt?: string | null,
): string {
  return (
    readString(source, 'providerPrompt') ?? (toText(prompt) || readString(source, 'prompt', 'originalPrompt') || toText(fallbackPrompt))
  )
}

/** Likewise for a stored image, whose own note of the prompt counts for less than its source's. */
export function resolveStoredImageSubmittedPrompt(image: {
  generationPrompt?: string | null | undefined
  generationSource?: JsonRecord | null | undefined
}): string {
  const source = image.generationSource
  return readString(source, 'providerPrompt', 'prompt') ?? (toText(image.generationPrompt) || toText(source?.originalPrompt))
}
