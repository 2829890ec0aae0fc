import { z } from 'zod'
import { SCRIPT_RESPONSE_MODES, type ScriptGenerationRequest } from '#schema/generation/text-requests'
import type { GeneratedScript } from '#schema/production/generated-script'
import { resolveShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { readWrittenLanguage, type TextLanguage } from '#schema/text-language'
import { createNovelAssetExtractionWorldContext } from '#schema/worlds/world-identity-context'
import type { LocalStore } from '../../store'
import { buyOnce } from '../generation/repeated-calls'
import { collectScriptDraft } from '../generation/script-drafts'
import { completeContract } from '../generation/shot-policy'
import {
  assetKind,
  generationContract,
  generationMode,
  id,
  jsonObject,
  locale,
  promptContext,
  text,
  videoAspectRatio,
} from '../input-fragments'
import { resolveMcpWorldBundle } from '../lookups'
import { defineTool } from '../tool'

export const DEFAULT_SCRIPT_RESPONSE_MODE = 'text_parallel_pipeline'

const modelId = id.optional().describe("Exact text model of the route's provider. Omit for the default.")
const worldId = id.optional().describe("Existing World whose identities should be reused. Defaults to the active project's World.")
const shotCount = z.int().min(1).max(500).optional()

export const textTools = {
  read_production_guide: defineTool({
    title: 'Read TovanStudio production guide',
    description:
      'Read the bundled production Skill without a separate installation. Call first for TovanStudio work; omit path for the entrypoint, versioned manifest and document index, then load only relevant modules using exact returned paths. Read-only, no login or generation charges.',
    input: { path: z.string().max(160).optional() },
    run({ path }, { productionGuide }) {
      if (!productionGuide) throw new Error('Production guide is unavailable in this runtime.')
      return productionGuide.read(path)
    },
  }),
  extract_novel_assets: defineTool({
    title: 'Extract novel assets',
    description: "Find the characters, scenes and props of a text with the user's own text provider (charged there). Saves nothing.",
    input: { text: z.string().min(1), locale, maxCandidates: z.int().positive().optional(), worldId },
    run({ worldId, ...given }, { localStore: store, capabilityService }, callerHasGone) {
      const request = { ...given, ...languageOf(given.text, given.locale), worldContext: worldContextOf(store, worldId) }
      return buyOnce(store, 'extract_novel_assets', request, callerHasGone, (order) => capabilityService.extractNovelAssets(order))
    },
  }),
  organize_asset_description: defineTool({
    title: 'Organize asset description',
    description:
      "Turn the setting of one character, scene or prop into a visualDescription and imagePrompt with the user's own text provider (charged there). Saves nothing.",
    input: { kind: assetKind, name: text, description: text, locale },
    run: (request, { localStore, capabilityService }, callerHasGone) =>
      buyOnce(localStore, 'organize_asset_description', request, callerHasGone, (order) =>
        capabilityService.organizeAssetDescription(order),
      ),
  }),
  analyze_script_spreadsheet_columns: defineTool({
    title: 'Analyze script spreadsheet columns',
    description:
      'Map the columns of a storyboard spreadsheet to shot fields with the text model (charged). Pass column labels and sample cells, never a file. Imports nothing.',
    input: {
      columns: z
        .array(z.object({ index: z.int().min(0), label: text, samples: z.array(text).max(3) }))
        .min(1)
        .max(64),
      generationMode,
      modelId,
      locale,
    },
    run: (request, { localStore, capabilityService }, callerHasGone) =>
      buyOnce(localStore, 'analyze_script_spreadsheet_columns', request, callerHasGone, (order) =>
        capabilityService.analyzeScriptSpreadsheetColumns(order),
      ),
  }),
  generate_script: defineTool({
    title: 'Generate script',
    description:
      'Write a shot-level script with its characters, scenes and props from a prompt, a source text or both. Every draft is charged and can take minutes; if you stopped waiting for one, repeat the same call to get it. It saves nothing: store what you want with the create_ tools, upsert_episode and replace_episode_shots. You may also write the shots yourself at no cost.',
    input: {
      prompt: z.string().default(''),
      sourceText: z.string().optional(),
      modelId,
      locale,
      shotPlanningMode: z
        .enum(['auto', 'duration', 'range', 'fixed'])
        .optional()
        .describe('duration needs targetDurationSeconds; range, minimumShotCount and maximumShotCount; fixed, targetShotCount.'),
      targetDurationSeconds: z.int().min(15).max(7200).optional(),
      minimumShotCount: shotCount,
      maximumShotCount: shotCount,
      targetShotCount: shotCount,
      targetShotDurationSeconds: z.int().min(4).max(15).optional(),
      worldId,
      generationMode,
      responseMode: z
        .enum(SCRIPT_RESPONSE_MODES)
        .default(DEFAULT_SCRIPT_RESPONSE_MODE)
        .describe('The default turns text into a script; the others serve spreadsheets and the grouping of shots.'),
      generationDurationCapSeconds: z.number().min(4).max(60).optional().describe('The longest clip that the video model can make.'),
      pacingShotSeconds: z.number().positive().optional(),
      pacingSceneSeconds: z.number().positive().optional(),
      view: z
        .enum(['summary', 'full'])
        .default('summary')
        .describe('"full" has some 5,000 characters a shot, as optimize_video_prompt takes them. After a summary it costs nothing more.'),
    },
    run({ worldId, view, ...settings }, services, callerHasGone) {
      const language = languageOf(settings.sourceText?.trim() || settings.prompt, settings.locale)
      const order = { ...settings, worldContext: worldContextOf(services.localStore, worldId) }
      return collectScriptDraft(services, order, language, view, callerHasGone)
    },
  }),
  optimize_video_prompt: defineTool({
    title: 'Compose video prompt',
    description:
      "Compose a final video prompt with the text model (charged there). Pass the whole sourceScript and the shot's id or index, so that every cut of its timeline keeps its own scene, framing, camera movement, action, speech, sound and light. Answers text only.",
    input: {
      prompt: z.string().trim().describe('Required for new generation; may be empty when resume is true.'),
      runId: id.optional().describe('An id of your choice. The same one again answers the same prompt, and buys no other.'),
      resume: z.boolean().optional().describe('Only fetch what runId has made.'),
      generationMode,
      modelId,
      locale,
      durationSeconds: z.number().positive().optional(),
      aspectRatio: videoAspectRatio.optional(),
      generateAudio: z.boolean().optional(),
      generationContract: generationContract.optional(),
      sourceInstruction: z.string().optional(),
      sourceText: z.string().optional(),
      sourceScript: jsonObject.optional().describe('The whole script of generate_script, view "full", as it came.'),
      sourceScriptShotId: id.optional(),
      sourceScriptShotIndex: z.int().positive().optional(),
      promptContext: promptContext.optional(),
      references: z.array(z.object({ kind: text, name: text, instruction: z.string().optional() })).optional(),
    },
    run({ sourceScript, ...request }, { capabilityService, localStore: store }, callerHasGone) {
      if (request.resume && !request.runId) throw new Error('Resuming prompt generation requires a run id.')
      if (!request.resume && !request.prompt) throw new Error('Video prompt must be a non-empty string.')
      const shot = findSelectedShot(sourceScript, request.sourceScriptShotId, request.sourceScriptShotIndex)
      const { generationContract: parts } = request
      const planned = resolveShotGenerationContract(shot?.generationContract)
      const contract = parts && completeContract(parts, planned)
      const order = { ...request, generationContract: contract, sourceScript: sourceScript as GeneratedScript | undefined }
      const isBought = request.resume || (request.runId !== undefined && capabilityService.knowsPromptRun(request.runId))
      const shotIds = [toText(shot?.id)]
      // The user may have taken up what an agent has ordered, and whoever asks for that again gets it, too.
      const isUnderWay = Object.keys(capabilityService.findPromptRuns({ ...order, shotIds })).length > 0
      if (shot && !isBought && !isUnderWay) assertNotComposedByUser(store, shot)
      // A run id of its own answers the same prompt for longer.
      if (request.runId) return capabilityService.optimizeVideoPrompt(order)
      return buyOnce(store, 'optimize_video_prompt', order, callerHasGone, (wanted) => capabilityService.optimizeVideoPrompt(wanted))
    },
  }),
}

/** That of the text, unless the agent names one. */
function languageOf(written: string, locale: TextLanguage | undefined): Pick<ScriptGenerationRequest, 'locale' | 'readerLanguage'> {
  const language = locale ?? readWrittenLanguage(written)
  return language === 'ja' ? { locale: 'en', readerLanguage: 'ja' } : { locale: language }
}

function worldContextOf(store: LocalStore, worldId: string | undefined): JsonRecord | undefined {
  const context = createNovelAssetExtractionWorldContext(resolveMcpWorldBundle(store, worldId))
  return context && { ...context }
}

function assertNotComposedByUser(store: LocalStore, shot: JsonRecord): void {
  const projectId = store.settings.findOpenProjectId()
  const shotId = toText(shot.id)
  if (!projectId || !shotId) return
  const nodes = toList(toRecord(store.canvas.peekCanvasDocument(projectId)).windows).map(toRecord)
  const node = nodes.find(({ data }) => {
    const { promptCompositionTasks, script } = toRecord(data)
    const task = toRecord(toRecord(promptCompositionTasks)[shotId])
    if (typeof task.runId !== 'string' || task.saveFailed === true) return false
    // The shots of all scripts are numbered alike.
    const shown = toList(toRecord(script).shots)
      .map(toRecord)
      .find(({ id }) => id === shotId)
    return shown?.visualDescription === shot.visualDescription
  })
  if (!node) return
  throw new Error(
    `The user is already having the prompt of this shot composed in the storyboard. Nothing was ordered now. get_canvas_document shows it in node ${toText(node.id)} of project ${projectId} once it is there.`,
  )
}

function findSelectedShot(script: JsonRecord | undefined, shotId: string | undefined, index: number | undefined): JsonRecord | undefined {
  const namesShot = shotId !== undefined || index !== undefined
  if (!script) {
    if (namesShot) throw new Error('Selecting a generation shot requires its complete source script.')
    return undefined
  }
  if (!Array.isArray(script.shots) || !namesShot)
    throw new Error('Source script requires shots and a selected generation shot id or index.')
  const shot = script.shots
    .filter(isRecord)
    .find((candidate) => (shotId === undefined ? candidate.index === index : candidate.id === shotId))
  if (!shot || (index !== undefined && shot.index !== index))
    throw new Error('Selected generation shot must match the source script id and index.')
  return shot
}
