import { setImmediate } from 'node:timers/promises'
import { failureMessage } from '#schema/generation/generation-error'
import type { NovelAssetExtractionResult } from '#schema/generation/results'
import type { NovelAssetExtractionRequest } from '#schema/generation/text-requests'
import {
  type AssetPromptIssue,
  formatReusableAssetPromptQualityIssues,
  validateReusableAssetImagePrompts,
} from '#schema/prompts/assets/asset-prompt-validators'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { NovelAssetCandidate } from '#schema/scripts/assets/novel-asset-candidate'
import { parseWrittenJson, stripCodeFence } from '../client/answer-reading'
import { readBrokenOffObject } from '../client/broken-off-json'
import type { TextModel } from '../client/text-model'
import { TextModelError } from '../client/text-model-error'
import { mergeNovelAssetCandidates, replaceNovelAssetCandidates } from './candidate-merging'
import { normalizeCandidates, normalizeMaxCandidates } from './candidates'
import { novelAssetResponseSchema, novelAssetSystemPrompt } from './extraction-instruction'
import { buildNovelAssetPrompt, buildNovelAssetQualityRepairPrompt, buildNovelAssetSemanticAuditPrompt } from './extraction-prompts'

const MAIN_PASS = { purpose: 'extract assets', temperature: 0.15 }
const LATER_PASS = { purpose: 'supplement missing novel assets', temperature: 0.1 }
const MAX_REPAIR_PASSES = 2

/** Reads the story, reads it again for what was missed, and has image prompts that fail the checks written anew. */
export async function extractNovelAssets(model: TextModel, request: NovelAssetExtractionRequest): Promise<NovelAssetExtractionResult> {
  const runPass = async (pass: typeof MAIN_PASS, user: string) => {
    const text = await model.ask({
      ...pass,
      system: novelAssetSystemPrompt,
      user,
      tokenBudget: model.maxOutputTokens,
      schema: novelAssetResponseSchema,
      describesAnswer: true,
      streamed: true,
    })
    return normalizeCandidates(parseNovelAssetResponse(text), request, model.receipt)
  }
  /** What is found is paid for, and good enough without this. */
  const runLaterPass = (user: string) =>
    runPass(LATER_PASS, user).catch((failure: unknown) => {
      console.warn(`Novel assets could not be improved; continuing: ${failureMessage(failure)}`)
      return []
    })
  const prompt = buildNovelAssetPrompt(request)
  const found = await runPass(MAIN_PASS, prompt)
  const missed = await runLaterPass(buildNovelAssetSemanticAuditPrompt(prompt, found))
  let candidates = mergeNovelAssetCandidates(normalizeMaxCandidates(request.maxCandidates), found, missed)

  let issues = await getNovelAssetPromptQualityIssues(candidates)
  for (let pass = 0; pass < MAX_REPAIR_PASSES && issues.length > 0; pass += 1) {
    const repaired = await runLaterPass(buildNovelAssetQualityRepairPrompt(prompt, candidates, issues))
    if (repaired.length === 0) break
    candidates = replaceNovelAssetCandidates(candidates, repaired)
    issues = await getNovelAssetPromptQualityIssues(candidates)
  }
  if (issues.length > 0) {
    console.warn(
      `Novel asset prompts remain non-compliant after automatic repair; continuing:\n${formatReusableAssetPromptQualityIssues(issues)}`,
    )
  }
  return { ...model.receipt, extractedAt: new Date().toISOString(), candidates }
}

function parseNovelAssetResponse(modelText: string): JsonRecord[] {
  const payload = parseAnswer(stripCodeFence(modelText))
  const candidates = Array.isArray(payload) ? payload : toRecord(payload).candidates
  if (Array.isArray(candidates) && candidates.every(isRecord)) return candidates
  throw new TextModelError('Asset response must contain a candidates array of objects.')
}

/** Of a list that broke off the beginning counts, which holds the most important assets. The audit looks for the others. */
function parseAnswer(text: string): unknown {
  try {
    return parseWrittenJson(text)
  } catch (failure) {
    const begun = readBrokenOffObject(text)?.value
    if (begun?.candidates) return begun
    throw failure
  }
}

async function getNovelAssetPromptQualityIssues(candidates: readonly NovelAssetCandidate[]): Promise<AssetPromptIssue[]> {
  const characterNames = candidates.filter(({ kind }) => kind === 'character_sheet').map(({ name }) => name)
  // Reading the answer has had its turn of the event loop; the checks take the next.
  await setImmediate()
  return validateReusableAssetImagePrompts(candidates, characterNames)
}
