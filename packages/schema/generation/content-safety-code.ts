/** In the order in which they are looked for: what was made counts before what went in. */
const SUBJECTS = [
  { subject: 'OUTPUT_IMAGE', letters: 'outputimage', words: /(?:output|generated) image/ },
  { subject: 'OUTPUT_VIDEO', letters: 'outputvideo', words: /(?:output|generated) video/ },
  { subject: 'IMAGE', letters: 'inputimage', words: /(?:input|reference) image/ },
  { subject: 'VIDEO', letters: 'inputvideo', words: /(?:input|reference) video/ },
  { subject: 'AUDIO', letters: 'inputaudio', words: /(?:input|reference) audio/ },
  { subject: 'PROMPT', letters: 'input(?:text|prompt)', words: /(?:input text|prompt)(?! or\b)/ },
].map(({ subject, letters, words }) => ({
  code: `GENERATION_${subject}_CONTENT_SAFETY_REJECTED`,
  providerCode: new RegExp(`${letters}sensitivecontentdetected`),
  phrase: new RegExp(
    `${words.source}[^.\\n]{0,100}(?:sensitive content|sensitive information|content safety|content policy|content moderation)`,
  ),
}))

const COPYRIGHT = /copyright restriction|copyrighted content|copyright infringement|intellectual property infringement|\bip infringement\b/

/** What a content check has refused, read from a provider's message or code. */
export function contentSafetyCode(message: string): string | undefined {
  const lower = message.toLowerCase()
  if (COPYRIGHT.test(lower)) return 'GENERATION_COPYRIGHT_REJECTED'
  const letters = lower.replace(/[^a-z]/g, '')
  const found = SUBJECTS.find(({ providerCode }) => providerCode.test(letters)) ?? SUBJECTS.find(({ phrase }) => phrase.test(lower))
  if (found) return found.code
  return /sensitivecontent|contentsafety|contentpolicy|contentmoderation|nsfw/.test(letters)
    ? 'GENERATION_CONTENT_SAFETY_REJECTED'
    : undefined
}
