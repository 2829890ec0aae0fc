import { type GeneratedScript, type GeneratedScriptShot, pickShotContent } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import type { AssembledReferences } from '../../production/shots/shot-reference-assembly'
import { resolveScriptSpeechMode } from '../../production/voices/speech-mode'
import { type VideoPromptContext, videoPromptContextToJson } from '../../prompts/video/video-prompt-context'
import { extractAttributedDialogueLinesFromVideoPrompt } from '../../prompts/video/voice-locks'
import { type JsonRecord, readEnum, readString, toRecord, toText } from '../../record-reading'
import { createVideoProductionQualityContext } from '../../scripts/grouping/shot-quality-context'
import type { CanvasDocument } from '../canvas-document'
import { resolveScriptLinkedVideoPrompt, type ScriptLinkedPrompt } from '../script-linked-prompt'
import { findVideoSourceShot } from './source-shot'

type Canvas = Pick<CanvasDocument, 'windows'>

export type VideoPromptForGeneration = Pick<ScriptLinkedPrompt, 'prompt'> & Partial<ScriptLinkedPrompt>

/** What travels with a video's prompt: its shot, under what the node has stored, under the style of its references. A shot speaks for itself. */
export function getVideoGenerationPromptContext(
  data: JsonRecord,
  document: Canvas,
  assembled: AssembledReferences | undefined,
): VideoPromptContext | undefined {
  const source = findVideoSourceShot(data, document)
  const known: VideoPromptContext = {
    ...(source && toGeneratedScriptVideoPromptContext(source.script, source.shot)),
    ...(source && { speechMode: resolveScriptSpeechMode(source.shot) }),
    ...readStoredContext(data, source !== undefined, assembled !== undefined),
  }
  const dialogue = known.dialogueOrNarration ? '' : readAttributedDialogue(toText(data.prompt), assembled)
  const context: VideoPromptContext = {
    ...known,
    ...(dialogue && { dialogueOrNarration: dialogue, speechMode: 'dialogue' }),
    ...(assembled?.stylePrompt && { stylePrompt: assembled.stylePrompt }),
    ...(assembled?.styleNegativePrompt && { styleNegativePrompt: assembled.styleNegativePrompt }),
  }
  return videoPromptContextToJson(context) && context
}

/** Each run stores its context, which mustn't bring back a style that was taken away since, or a line that the user has rewritten. */
function readStoredContext(data: JsonRecord, isShot: boolean, isStyleKnown: boolean): VideoPromptContext {
  const { stylePrompt, styleNegativePrompt, dialogueOrNarration, speechMode, ...rest }: VideoPromptContext = toRecord(data.promptContext)
  return setFields({
    ...rest,
    ...(!isStyleKnown && { stylePrompt, styleNegativePrompt }),
    ...(!isShot && data.promptSource !== 'user' && { dialogueOrNarration, speechMode }),
  })
}

function readAttributedDialogue(prompt: string, assembled: AssembledReferences | undefined): string {
  const names = assembled?.references.flatMap(({ kind, entityName }) => (kind === 'character_sheet' && entityName ? entityName : [])) ?? []
  return extractAttributedDialogueLinesFromVideoPrompt(prompt, names)
    .map(({ speakerName, text }) => `${speakerName}（对白）：“${text}”`)
    .join('；')
}

export function toGeneratedScriptVideoPromptContext(script: GeneratedScript, shot: GeneratedScriptShot): VideoPromptContext {
  const { title, genre, tone, storyContext } = script
  return setFields({
    storyTitle: title,
    genre,
    tone,
    storySetting: storyContext?.setting,
    storyConstraints: storyContext?.narrativeConstraints?.join('；'),
    stylePrompt: storyContext?.visualStyle,
    ...pickShotContent(shot),
    ...createVideoProductionQualityContext(script, shot),
  })
}

/** The prompt that a run starts with, and whose it is. */
export function resolveVideoPromptForGeneration(data: JsonRecord, document: Canvas): VideoPromptForGeneration {
  const source = findVideoSourceShot(data, document)
  const promptOf = (shot: GeneratedScriptShot | undefined) => readString(shot, 'finalPrompt', 'visualDescription') ?? ''
  const siblings = source?.script.shots.filter(({ id, index }) => id !== source.shot.id && index !== source.shot.index) ?? []
  return resolveScriptVideoPromptForGeneration(data, promptOf(source?.shot), siblings.map(promptOf))
}

/** The shot's prompt that the node has stored counts before the one that the script shows now. */
function resolveScriptVideoPromptForGeneration(
  data: JsonRecord,
  projectedSourceScriptPrompt: string,
  siblingScriptPrompts: readonly string[],
): VideoPromptForGeneration {
  const currentPrompt = toText(data.prompt)
  const sourceScriptPrompt = toText(data.sourceScriptPrompt) || projectedSourceScriptPrompt.trim()
  const promptSource = readEnum(data, ['script', 'user'], 'promptSource')
  if (!sourceScriptPrompt) return setFields({ prompt: currentPrompt, promptSource })
  return resolveScriptLinkedVideoPrompt({ currentPrompt, sourceScriptPrompt, siblingScriptPrompts, promptSource })
}
