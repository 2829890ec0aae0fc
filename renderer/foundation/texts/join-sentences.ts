/** Chinese and Japanese put no blank between sentences. */
export const joinSentences = (...sentences: string[]): string => sentences.join(' ').replace(/(?<=[。！？]) /gu, '')
