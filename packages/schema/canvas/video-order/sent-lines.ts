import { findUntoldLines } from '../../prompts/untold-lines'
import { toRecord, toText } from '../../record-reading'
import type { VideoOrder } from './video-order'

/**
 * The order with the lines that were sent with it. Earlier versions kept those of an agent's shot beside the prompt, which tells them once
 * the shot is changed or ordered again. No model has written such a prompt, and a clip in somebody's own words speaks no others.
 */
export function withSentLines(made: VideoOrder, generationSource: unknown): VideoOrder {
  const source = toRecord(generationSource)
  const settings = toRecord(source.nodeGenerationSettings)
  const line = toText(toRecord(source.promptContext ?? settings.promptContext).dialogueOrNarration)
  if (!line || made.shot || settings.promptSource === 'user') return made
  const prompt = made.prompt.trim()
  const wasVoiced = made.references.some(({ kind }) => kind === 'audio') || toText(source.originalPrompt).startsWith(`${prompt}\n`)
  const untold = wasVoiced ? findUntoldLines(prompt, line) : []
  return untold.length > 0 ? { ...made, prompt: [prompt, ...untold].join('\n') } : made
}
