import type { NovelAssetExtractionResult, ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { joinPresent } from '#schema/prompts/prompt-text'
import type { WorldAssetKind } from '#schema/records/world'
import type { NovelAssetCandidate } from '#schema/scripts/assets/novel-asset-candidate'
import { extractNovelAssets } from '../assets/asset-extraction'
import { slugAssetName } from '../assets/asset-identity'
import { ENTITY_KINDS } from '../assets/candidates'
import type { TextModel } from '../client/text-model'
import { bindShotsToAssets, normalizeScript } from './normalize-script'
import { askForScript } from './script-call'
import { buildScriptPrompt, checkScriptOrder } from './script-prompt'
import { textStoryboardResponseSchema } from './script-schema'
import { textStoryboardSystemInstruction } from './system-prompts'

const MAX_SCRIPT_ASSETS = 64

interface Halves {
  writing: Promise<ScriptGenerationResult>
  extracting: Promise<NovelAssetExtractionResult>
}

/** By canvas node, what is paid for of the last order that failed by its other half. */
export type LeftHalves = Map<string | undefined, { order: string; halves: Partial<Halves> }>

/** The shots alone, which name their assets. */
export async function generateTextStoryboard(
  model: TextModel,
  request: ScriptGenerationRequest,
  tellShots?: (count: number) => void,
): Promise<ScriptGenerationResult> {
  const call = {
    purpose: 'text storyboard',
    system: textStoryboardSystemInstruction(request),
    user: buildScriptPrompt(request),
    temperature: 0.2,
    schema: textStoryboardResponseSchema,
    schemaName: 'editorial_storyboard',
    describesAnswer: true,
    streamed: true,
  }
  const answer = await askForScript(model, call, tellShots)
  const script = await normalizeScript({ ...answer, characters: [], scenes: [], props: [] }, request)
  return { ...model.receipt, generatedAt: new Date().toISOString(), script }
}

/**
 * Has the shots and the assets written at the same time, and binds them by their names. When one half fails, the same order sent
 * again buys only that: the other is finished, or still being written.
 */
export async function generateTextParallelPipeline(
  model: TextModel,
  request: ScriptGenerationRequest,
  left: LeftHalves,
  tellShots?: (count: number) => void,
): Promise<ScriptGenerationResult> {
  const { prompt, sourceText, locale, readerLanguage, worldContext, windowId } = request
  const text = joinPresent([prompt.trim(), sourceText?.trim()], '\n\n')
  const storyboard = { ...request, responseMode: 'text_storyboard_table', cloudTaskId: undefined } as const
  checkScriptOrder(storyboard)

  const order = JSON.stringify([model.receipt, { ...storyboard, runId: undefined }])
  const earlier = left.get(windowId)
  const known = earlier?.order === order ? earlier.halves : {}
  left.delete(windowId)
  const halves: Halves = {
    writing: known.writing ?? generateTextStoryboard(model, storyboard, tellShots),
    extracting:
      known.extracting ?? extractNovelAssets(model, { text, locale, readerLanguage, maxCandidates: MAX_SCRIPT_ASSETS, worldContext }),
  }
  const [{ script, generatedAt }, { candidates }] = await Promise.all([halves.writing, halves.extracting]).catch((failure: unknown) => {
    const paid: Partial<Halves> = { ...halves }
    halves.writing.catch(() => delete paid.writing)
    halves.extracting.catch(() => delete paid.extracting)
    left.set(windowId, { order, halves: paid })
    throw failure
  })
  const assets = candidates.map(toGeneratedScriptAssetCandidate)
  const ofKind = (kind: WorldAssetKind) => assets.filter((asset) => asset.kind === kind)
  const whole = { ...script, characters: ofKind('character'), scenes: ofKind('scene'), props: ofKind('prop') }
  const bound = await bindShotsToAssets(whole, request)
  return { ...model.receipt, generatedAt, script: bound }
}

function toGeneratedScriptAssetCandidate(candidate: NovelAssetCandidate): GeneratedScriptAsset {
  const { name, aliases, persona, subjectForm, species, gender, voiceDirection, visualDescription, clothing, imagePrompt } = candidate
  const { existingWorldMatch: match } = candidate
  const kind = ENTITY_KINDS[candidate.kind]
  return {
    id: `script_${kind}_${slugAssetName(name)}_${candidate.id}`,
    kind,
    name,
    aliases,
    persona,
    subjectForm,
    species,
    gender,
    voiceDirection,
    summary: candidate.summary || candidate.storyRole,
    visualDescription,
    clothing,
    visualWeight: Math.ceil(candidate.priority / 2),
    imagePrompt,
    sourceEvidence: candidate.evidence ? [candidate.evidence] : [],
    independentIdentity: kind === 'character',
    // The model names an entry only when the story shows that it is the one. Its confidence tells how much the story needs the asset.
    worldMatch: match && { entityId: match.entityId, name: match.name, confidence: 1, reason: match.reason },
  }
}
