import { fingerprint } from '#schema/fingerprint'
import type { PromptRunSearch, VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import { synchronizeGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import { isGeneratedScript, type PromptSource } from '#schema/production/generated-script'
import { findVideoPromptSourceShot } from '#schema/prompts/timeline/timed-video-prompt'
import { toText } from '#schema/record-reading'
import { openPromptSources } from '#schema/scripts/prompt-sources/prompt-source'
import { prepareVideoPromptSourceShot } from '#schema/scripts/prompt-sources/video-prompt-source'

/** The shot that a prompt is for, as it was when it was ordered, with what the order asked for beyond that. */
export type PromptSubject = PromptSource & {
  shotId: string
  model?: string
  style?: string
  /** Only an agent puts an order into words of its own. Those of the interface follow from the shot. */
  words?: string
}

/** Nothing for a prompt that no shot of a script is named for, and for a polish, which follows the text that it is given. */
export function tellPromptSubject(request: VideoPromptOptimizationRequest): PromptSubject | undefined {
  const shot = request.optimizationMode !== 'polish' && findVideoPromptSourceShot(request)
  if (!shot) return undefined
  const [subject] = listPromptSubjects({ ...request, shotIds: [shot.id] })
  const words = request.billingPurpose === undefined && { words: tell(request.prompt, request.sourceInstruction) }
  return subject && { ...subject, ...words }
}

export function listPromptSubjects({ sourceScript: script, shotIds, modelId, promptContext }: PromptRunSearch): PromptSubject[] {
  if (!isGeneratedScript(script)) return []
  const { stylePrompt, styleNegativePrompt } = promptContext ?? {}
  const asked = {
    ...(modelId && { model: modelId }),
    ...((toText(stylePrompt) || toText(styleNegativePrompt)) && { style: tell(stylePrompt, styleNegativePrompt) }),
  }
  const readSource = openPromptSources(script)
  return script.shots.flatMap((given) => {
    if (!shotIds.includes(given.id)) return []
    try {
      const shot = synchronizeGeneratedScriptShotDirectorPlan(prepareVideoPromptSourceShot(given))
      return [{ ...readSource(shot), shotId: shot.id, ...asked }]
    } catch {
      // What makes a shot unusable is told by its order.
      return []
    }
  })
}

const tell = (...texts: unknown[]) => fingerprint(JSON.stringify(texts.map(toText)))
