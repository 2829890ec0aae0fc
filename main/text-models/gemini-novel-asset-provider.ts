/*
 * Routes each text task of the studio to the function that carries it out, with a TextModel opened
 * freshly for that call. Asset extraction and script generation run as orders, whose recall
 * function can supply answers kept from an order that ended with the program; the other tasks ask
 * directly. What the model's terms and the left halves hold is shared between calls for as long as
 * the instance lives, while the configuration is read again each time.
 */
import type { ProgressListener } from '#schema/generation/progress'
import type { TextProviderConfig } from '#schema/generation/provider-configs'
import type {
  AssetDescriptionResult,
  NovelAssetExtractionResult,
  ScriptGenerationResult,
  SpreadsheetColumnAnalysisResult,
  VideoPromptOptimizationResult,
} from '#schema/generation/results'
import type {
  AssetDescriptionRequest,
  NovelAssetExtractionRequest,
  ScriptGenerationRequest,
  SpreadsheetColumnAnalysisRequest,
  VideoPromptOptimizationRequest,
} from '#schema/generation/text-requests'
import { prepareVideoPromptSourceInput } from '#schema/scripts/prompt-sources/video-prompt-source'
import { extractNovelAssets } from './assets/asset-extraction'
import { organizeAssetDescription } from './assets/description-organizer'
import type { ModelTerms } from './client/model-terms'
import { TextModel } from './client/text-model'
import type { RecallAnswer, UnfinishedOrders } from './client/unfinished-orders'
import { analyzeSpreadsheetColumns } from './column-mapping'
import { planSpreadsheetDurations } from './duration-planning'
import { optimizeVideoPrompt } from './prompt-optimization'
import { planScriptShotGrouping } from './shot-grouping'
import { generateFullScript } from './storyboard/full-script'
import { generateTextParallelPipeline, generateTextStoryboard, type LeftHalves } from './storyboard/text-storyboard'

interface Deps {
  keys: { getTextProviderConfig(): TextProviderConfig | Promise<TextProviderConfig> }
  /** Of the default network session, which follows the proxy settings and waits for as long as a model writes. */
  fetch: typeof globalThis.fetch
  /**
   * Without it the orders still run, but no answers are kept or recalled.
   */
  unfinishedOrders?: Pick<UnfinishedOrders, 'carryOut'>
}

/** All that the studio asks of the user's own text model, whichever provider it is with. */
export class GeminiNovelAssetProvider {
  readonly #deps: Deps
  /**
   * One map is handed to every TextModel opened here, so its entries outlast the single call.
   */
  readonly #terms = new Map<string, ModelTerms>()
  /**
   * Only the parallel pipeline receives this map, and it gets the same one on each call.
   */
  readonly #leftHalves: LeftHalves = new Map()

  constructor(deps: Deps) {
    this.#deps = deps
  }

  extractNovelAssets(request: NovelAssetExtractionRequest): Promise<NovelAssetExtractionResult> {
    // The model is opened inside the order because recall exists only there. There is no run id to
    // pass, so the questions are hashed for recall as they stand.
    return this.#carryOut(undefined, async (recall) => extractNovelAssets(await this.#openModel(undefined, recall), request))
  }

  async organizeAssetDescription(request: AssetDescriptionRequest): Promise<AssetDescriptionResult> {
    return organizeAssetDescription(await this.#openModel(), request)
  }

  async analyzeScriptSpreadsheetColumns(request: SpreadsheetColumnAnalysisRequest): Promise<SpreadsheetColumnAnalysisResult> {
    return analyzeSpreadsheetColumns(await this.#openModel(request.modelId), request)
  }

  generateScript(request: ScriptGenerationRequest, onProgress?: ProgressListener): Promise<ScriptGenerationResult> {
    const { windowId, runId } = request
    // Repeats the request's windowId and runId in each report, so that a listener can tell whose
    // count it is. Without a listener, counting does nothing.
    const tellShots = (writtenShotCount: number) =>
      onProgress?.({ windowId, runId, stage: 'polling', writtenShotCount, updatedAt: new Date().toISOString() })
    // The run id is cut out of a question before it is hashed, so the same script ordered again
    // under a new id finds the answers kept from the old one.
    return this.#carryOut(runId, async (recall) => this.#writeScript(await this.#openModel(request.modelId, recall), request, tellShots))
  }

  async optimizeVideoPrompt(request: VideoPromptOptimizationRequest): Promise<VideoPromptOptimizationResult> {
    // The source is prepared before the model is opened, so a failure here comes before the
    // configuration is read.
    const prepared = prepareVideoPromptSourceInput(request)
    return optimizeVideoPrompt(await this.#openModel(request.modelId), prepared)
  }

  #writeScript(model: TextModel, request: ScriptGenerationRequest, tellShots: (count: number) => void): Promise<ScriptGenerationResult> {
    // Planning durations and grouping shots report no count of written shots; the other modes do.
    // A request without a responseMode lands in the default, the full script.
    switch (request.responseMode) {
      case 'spreadsheet_duration_planning':
        return planSpreadsheetDurations(model, request)
      case 'script_shot_grouping':
        return planScriptShotGrouping(model, request)
      case 'text_storyboard_table':
        return generateTextStoryboard(model, request, tellShots)
      case 'text_parallel_pipeline':
        return generateTextParallelPipeline(model, request, this.#leftHalves, tellShots)
      default:
        return generateFullScript(model, request, tellShots)
    }
  }

  /** For what takes several answers. */
  #carryOut<Result>(runId: string | undefined, order: (recall?: RecallAnswer) => Promise<Result>): Promise<Result> {
    // carryOut returns a promise, never undefined, so the right side runs only when there is no
    // store and an order is never carried out twice.
    return this.#deps.unfinishedOrders?.carryOut(runId, order) ?? order()
  }

  /** Read for every operation, so that a change of key, model or routing counts at once. */
  async #openModel(modelId?: string, recall?: RecallAnswer): Promise<TextModel> {
    const config = await this.#deps.keys.getTextProviderConfig()
    // A blank model id counts as none: "  " trims to an empty string, and the configured model is
    // used. The override goes into a copy, so the object that keys returned stays unchanged.
    return new TextModel(
      { ...config, textModel: modelId?.trim() || config.textModel },
      { fetch: this.#deps.fetch, terms: this.#terms },
      recall,
    )
  }
}
