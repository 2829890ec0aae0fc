import { resolveShotGenerationContract, type ShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { hasSpokenWords } from '../../production/voices/dialogue'
import { describeShotSize } from '../../production/shots/shot-size'
import { inferScriptSpeechMode, looksLikeNonLinguisticSound, resolveSpeechDelivery } from '../../production/voices/speech-mode'
import type { TextLanguage } from '../../text-language'
import { shortenTimedPrompt } from '../timeline/brief-timeline'
import { cleanPromptText, includesNormalized, joinDistinctClauses, joinPresent, promptLanguage, section } from '../prompt-text'
import { findQuotedPassages } from '../quoted-passages'
import { prependAuthoritativeRuntimeContract, stripAuthoritativeRuntimeContract, type VideoVoiceMode } from './runtime-contract'
import { compositionBesidesShotSize } from './shot-framing'
import { silentSpeechDeliveryInstruction, speechDeliveryInstruction } from './speech-delivery'
import type { VideoPromptContext } from './video-prompt-context'
import { plainTextSections, sectionLabels } from './video-prompt-labels'
import { hasExplicitTimeline, normalizeVideoPromptLayout } from './video-prompt-layout'
import { boundComposedVideoPrompt } from './video-prompt-length'
import { removeStyleExclusions, removeWorldStyle, styleExclusionsSection, worldStyleSection } from './world-style-section'

/** Stored with every video. It changes with the wording of this composer, of the runtime contract and of the layout. */
export const VIDEO_PROMPT_COMPOSER_VERSION = 'video-prompt-v51'

/** The shape of a prompt that users have seen and approved: it is sent as it is. */
export const FINAL_VIDEO_PROMPT_SHAPE = 'freeform'

export interface VideoPromptInput {
  prompt: string
  /** The prompt's language when absent. */
  locale?: TextLanguage
  context?: VideoPromptContext
  durationSeconds?: number
  generateAudio?: boolean
  voiceMode?: VideoVoiceMode
  generationContract?: ShotGenerationContract
  aspectRatio?: string
  /** "freeform", "structured" or anything else for a mere idea of the shot; the prompt tells when absent. */
  promptShape?: string
}

const STRUCTURED_PROMPT = /(?:Primary shot|主镜头)[:：]|^\s*\[\d+(?:\.\d+)?\s*[-–]\s*\d+(?:\.\d+)?\s*(?:s|秒)\]/mu

/** Composes what a video generator receives, at most 30,000 characters. */
export function composeVideoGenerationPromptDetailed(input: VideoPromptInput): { prompt: string; truncatedMiddle: boolean } {
  const { context = {}, promptShape, generateAudio } = input
  const prompt = normalizeVideoPromptLayout(input.prompt)
  if (prompt === '') return { prompt: '', truncatedMiddle: false }
  const language = input.locale ?? promptLanguage(prompt)
  if (promptShape === FINAL_VIDEO_PROMPT_SHAPE) {
    const told = joinPresent([shortenTimedPrompt(prompt), cleanPromptText(context.unsentReferences)], '\n')
    return boundComposedVideoPrompt(appendWorldStyleContract(told, context, language))
  }

  const generationContract = resolveGenerationContract(input.generationContract, context, generateAudio)
  const structured = promptShape ? promptShape === 'structured' : STRUCTURED_PROMPT.test(prompt)
  const speaks = generateAudio !== false && generationContract.audio.speech
  return boundComposedVideoPrompt(
    prependAuthoritativeRuntimeContract(structured ? prompt : composeCreativePrompt(prompt, context, speaks, language), {
      ...input,
      context,
      generationContract,
      language,
      // Rules that were composed earlier name times of their own.
      preservesTimeline: hasExplicitTimeline(stripAuthoritativeRuntimeContract(prompt, sectionLabels(language).primaryShot)),
    }),
  )
}

/** The contract in force: what the request leaves open depends on whether there is anything to say. */
function resolveGenerationContract(
  contract: ShotGenerationContract | undefined,
  context: VideoPromptContext,
  generateAudio: boolean | undefined,
): ShotGenerationContract {
  const dialogue = cleanPromptText(context.dialogueOrNarration)
  const hasSpeech = resolveSpeechMode(context) !== 'none' || (generateAudio !== false && dialogue === '')
  // A shot without an edit around it may have music, though only when the prompt asks for it.
  const defaults = { hasSpeech, music: 'native' } as const
  return resolveShotGenerationContract(contract, defaults)
}

/** The prompt with the World's present style in the place of any older one. */
function appendWorldStyleContract(prompt: string, context: VideoPromptContext, language: TextLanguage): string {
  const style = joinPresent(
    [worldStyleSection(context.stylePrompt, language), styleExclusionsSection(context.styleNegativePrompt, language)],
    '\n',
  )
  if (style === '') return prompt
  const lines = prompt.split('\n').map((line) => removeStyleExclusions(removeWorldStyle(line)))
  return joinPresent([joinPresent(lines, '\n'), style], '\n')
}

/** Whether the prompt already has every quoted line of the dialogue, or the whole dialogue when nothing is quoted. */
export function dialogueAppearsInPrompt(prompt: string, dialogue: string): boolean {
  if (prompt === '' || dialogue === '') return false
  const lines = findQuotedPassages(dialogue)
    .map(({ text }) => cleanPromptText(text))
    .filter(Boolean)
  return (lines.length > 0 ? lines : [dialogue]).every((line) => includesNormalized(prompt, line))
}

/** Builds a brief around a prompt that is only an idea of the shot. */
function composeCreativePrompt(prompt: string, context: VideoPromptContext, speaks: boolean, language: TextLanguage): string {
  const labels = sectionLabels(language)
  const { storyTitle, genre, storySetting, storyConstraints } = context
  const shotSize = cleanPromptText(context.shotSize)
  const heard = cleanPromptText(context.dialogueOrNarration)
  // A noise in the place of a line is to be heard all the same.
  const isNoise = looksLikeNonLinguisticSound(heard)
  const dialogue = isNoise || !hasSpokenWords(heard) ? '' : heard
  const untoldDialogue = dialogueAppearsInPrompt(prompt, dialogue) ? '' : dialogue
  const deliver = speaks ? speechDeliveryInstruction : silentSpeechDeliveryInstruction
  return joinPresent(
    [
      section(labels.primaryShot, prompt),
      section(labels.storyContext, joinPresent([storyTitle, genre, storySetting, storyConstraints].map(cleanPromptText), ' · ')),
      section(labels.visualAction, includesNormalized(prompt, context.visualDescription ?? '') ? '' : context.visualDescription),
      section(
        labels.shotSize,
        joinDistinctClauses(
          [shotSize && describeShotSize(shotSize, language), compositionBesidesShotSize(context.composition, shotSize)],
          language,
        ),
      ),
      section(labels.camera, joinDistinctClauses([context.cameraAngle, context.cameraMotion], language)),
      ...plainTextSections(context, language),
      section(labels.dialogue, dialogue && deliver(untoldDialogue, resolveSpeechMode(context), language)),
      section(labels.sound, joinDistinctClauses([isNoise && heard, context.soundEffect], language)),
    ],
    '\n',
  )
}

function resolveSpeechMode({ speechMode, dialogueOrNarration }: VideoPromptContext) {
  return resolveSpeechDelivery(speechMode ?? inferScriptSpeechMode(dialogueOrNarration), dialogueOrNarration)
}
