import { setImmediate } from 'node:timers/promises'
import { failureMessage } from '#schema/generation/generation-error'
import type { NovelAssetExtractionResult } from '#schema/generation/results'
import type { NovelAssetExtractionRequest } from '#schema/generation/text-requests'
import {
  type AssetPromptIssue,
  formatReusableAssetPromptQualityIssues,
  validateReusableAssetImagePrompts,
} from '#schema/prompts/assets/asset-prompt-validators'
import { normalizeMentionText } from '#schema/prompts/mentions/asset-name-search'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { NovelAssetCandidate } from '#schema/scripts/assets/novel-asset-candidate'
import { parseWrittenJson, stripCodeFence } from '../client/answer-reading'
import { readBrokenOffObject } from '../client/broken-off-json'
import type { TextModel } from '../client/text-model'
import { TextModelError } from '../client/text-model-error'
import { listWorldIdentities } from '../request-settings'
import { mergeNovelAssetCandidates, replaceNovelAssetCandidates } from './candidate-merging'
import { normalizeCandidates, normalizeMaxCandidates } from './candidates'
import { novelAssetResponseSchema, novelAssetSystemPrompt } from './extraction-instruction'
import { buildNovelAssetPrompt, buildNovelAssetQualityRepairPrompt, buildNovelAssetSemanticAuditPrompt } from './extraction-prompts'

const MAIN_PASS = { purpose: 'extract assets', temperature: 0.15 }
const LATER_PASS = { purpose: 'supplement missing novel assets', temperature: 0.1 }
const MAX_REPAIR_PASSES = 2

/** Reads the story, reads it again for what was missed, and has the image prompts written anew that certainly lack something. */
export async function extractNovelAssets(model: TextModel, request: NovelAssetExtractionRequest): Promise<NovelAssetExtractionResult> {
  const prompt = buildNovelAssetPrompt(request)
  const found = await runPass(model, request, MAIN_PASS, prompt)
  const missed = await runLaterPass(model, request, buildNovelAssetSemanticAuditPrompt(prompt, found))
  const candidates = mergeNovelAssetCandidates(normalizeMaxCandidates(request.maxCandidates), found, missed)
  const characterNames = candidates.filter(({ kind }) => kind === 'character_sheet').map(({ name }) => name)
  const repaired = await repairImagePrompts(model, request, candidates, characterNames)
  return { ...model.receipt, extractedAt: new Date().toISOString(), candidates: repaired }
}

async function runPass(model: TextModel, request: NovelAssetExtractionRequest, pass: typeof MAIN_PASS, user: string) {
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
function runLaterPass(model: TextModel, request: NovelAssetExtractionRequest, user: string): Promise<NovelAssetCandidate[]> {
  return runPass(model, request, LATER_PASS, user).catch((failure: unknown) => {
    console.warn(`Novel assets could not be improved; continuing: ${failureMessage(failure)}`)
    return []
  })
}

/** Has the image prompts written anew that certainly lack something. */
export async function repairImagePrompts(
  model: TextModel,
  request: NovelAssetExtractionRequest,
  written: readonly NovelAssetCandidate[],
  characterNames: readonly string[],
): Promise<NovelAssetCandidate[]> {
  const listIssues = async (candidates: readonly NovelAssetCandidate[]) => {
    // Reading the answer has had its turn of the event loop; the checks take the next.
    await setImmediate()
    const drawn = candidates.filter((candidate) => !isInWorld(candidate, request.worldContext))
    return validateReusableAssetImagePrompts(drawn, characterNames)
  }
  let candidates = [...written]
  let issues = await listIssues(candidates)
  // What the model has answered would only be paid for again.
  const answered = new Set<string>()
  for (let pass = 0; pass < MAX_REPAIR_PASSES; pass += 1) {
    const open = issues.filter((issue) => !answered.has(keyOf(issue)))
    if (open.length === 0) break
    const repaired = await runLaterPass(
      model,
      request,
      buildNovelAssetQualityRepairPrompt(buildNovelAssetPrompt(request), candidates, open),
    )
    if (repaired.length === 0) break
    const before = candidates
    candidates = replaceNovelAssetCandidates(before, repaired)
    const kept = new Set(candidates.filter((candidate) => before.includes(candidate)).map(({ name }) => name))
    for (const issue of open) if (!kept.has(issue.assetName)) answered.add(keyOf(issue))
    issues = await listIssues(candidates)
  }
  if (issues.length > 0) {
    console.warn(
      `Novel asset prompts remain non-compliant after automatic repair; continuing:\n${formatReusableAssetPromptQualityIssues(issues)}`,
    )
  }
  return candidates
}

const keyOf = ({ code, assetName }: AssetPromptIssue) => `${code} ${normalizeMentionText(assetName)}`

/** It is shown as it is there, whatever this story's description lacks. */
function isInWorld({ existingWorldMatch: match }: NovelAssetCandidate, world: JsonRecord | undefined): boolean {
  return match !== undefined && listWorldIdentities(world, match.kind).some(({ id }) => id === match.entityId)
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
