/*
 * Serves the text jobs: scripts, video prompts, the retry of failed or cancelled tasks, and
 * prepaid batches of prompts. Scripts and prompts go through one submit, which checks the price
 * version, prepares the task and charges it; the text is written later, when a status read calls
 * the make function. A batch is paid for when it is reserved, and its prompts then cost nothing.
 * The set of reserved batches links reserving, submitting and refunding.
 */
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { GeminiNovelAssetProvider } from '../../../main/text-models'
import type { RecordCharge, Route, ServiceRequest } from '../../loopback-service'
import { startTextModelStandIn } from '../../text-model'
import { findOperation } from '../../text-model/operations'
import { answerColumnMapping } from '../../text-model/plan-answers'
import { cloudRefusal } from '../cloud-desk'
import { POLISH_PRICING, priceChanged, priceOf } from './catalogue'
import { type GenerationDesk, taskPath } from './generation-desk'
import { describeTask } from './tasks'

const BATCH_CREDITS = 5

/** Steps: "submit-script", "submit-prompt", "retry", "batch-reserve", "batch-refund". */
export function textRoutes({ accounts, credits, idempotency, catalogue, tasks }: GenerationDesk): Route[] {
  const reserved = new Set<string>()
  // The account is part of the key, so two accounts can use the same batch id.
  const batchKey = (request: ServiceRequest, batchId: unknown) => `${accounts.of(request).id}:${toText(batchId)}`
  const batchPurpose = { reason: '', generation_kind: 'script_generation', generation_operation: 'script_prompt_batch' }

  async function submit(request: ServiceRequest, charge: RecordCharge, make: () => Promise<JsonRecord>, fixedCredits?: number) {
    const { json } = request
    const model = catalogue.find(json.model_id, 'script_generation')
    // Checked before prepare, so a refused request leaves no task behind.
    if ((toRecord(json.options).pricing_version ?? catalogue.version) !== catalogue.version) throw priceChanged()
    const task = tasks.prepare(accounts.of(request).id, 'script_generation', json, json)
    // A repeated key brings back the submitted task, which is no longer pending and so is
    // described without a second charge. A fixed price of 0 holds, since ?? gives way only to null
    // or undefined.
    if (task.status === 'pending') tasks.submit(task, json, { model, credits: fixedCredits ?? priceOf(model, 'call'), make }, charge)
    return { json: { task: await describeTask(task) } }
  }

  // Gives undefined for an ordinary prompt, which makes submit use the list price of the model.
  function promptCredits(request: ServiceRequest): number | undefined {
    const { billing_purpose, billing_batch_id } = request.json
    if (billing_purpose === 'video_prompt_polish') return POLISH_PRICING.credits
    if (billing_purpose !== 'script_prompt_batch') return undefined
    if (!reserved.has(batchKey(request, billing_batch_id))) throw cloudRefusal(409, 'RESOURCE_CONFLICT', 'The batch is not reserved.')
    return 0
  }

  return [
    {
      method: 'POST',
      path: '/v1/generate/script',
      step: 'submit-script',
      answer: (request, charge) => submit(request, charge, () => writeScript(request.json)),
    },
    {
      method: 'POST',
      path: '/v1/generate/video-prompt',
      step: 'submit-prompt',
      // The credits are worked out before submit is entered, so a prompt for a batch that isn't
      // reserved is refused before a task exists.
      answer: (request, charge) => submit(request, charge, async () => writePrompt(request.json), promptCredits(request)),
    },
    {
      method: 'POST',
      path: taskPath('/retry'),
      step: 'retry',
      async answer(request, charge) {
        const task = tasks.of(request)
        // Charges the credits of the former order anew, whatever the list price is now. A task
        // cancelled before its submission has no order and stays as it is.
        if (task.paid && ['failed', 'canceled'].includes(task.status)) tasks.submit(task, task.input, task.paid, charge)
        return { json: { task: await describeTask(task) } }
      },
    },
    {
      method: 'POST',
      path: '/v1/video-prompt-batches/reserve',
      step: 'batch-reserve',
      answer(request, charge) {
        const key = batchKey(request, request.json.batch_id)
        return idempotency.once('prompt-batch', key, () => {
          // Comes first: if this throws, nothing is recorded or reserved.
          credits.consume(accounts.of(request).id, BATCH_CREDITS, batchPurpose)
          charge({ model: 'script-model-1', amount: BATCH_CREDITS, unit: 'credits' })
          reserved.add(key)
          return { json: { batch_id: request.json.batch_id, credits_charged: BATCH_CREDITS } }
        })
      },
    },
    {
      method: 'POST',
      path: /^\/v1\/video-prompt-batches\/(?<batch>[^/]+)\/refund-if-unused$/,
      step: 'batch-refund',
      answer(request) {
        // A failed or cancelled task counts as use as well.
        const isUsed = tasks.all.some(({ input }) => input.billing_batch_id === request.params.batch)
        // Deleting gives true only while the batch is reserved, so a second request finds nothing
        // to refund.
        if (!isUsed && reserved.delete(batchKey(request, request.params.batch))) {
          credits.refund(accounts.of(request).id, BATCH_CREDITS, batchPurpose)
        }
        return { json: {} }
      },
    },
  ]
}

function writePrompt({ system_prompt, provider_prompt }: JsonRecord): JsonRecord {
  const conversation = { system: toText(system_prompt), user: toText(provider_prompt) }
  return { ...toRecord(findOperation(conversation).answer(conversation)), optimized_at: new Date().toISOString() }
}

/** The service has a screenwriter of its own. The studio's plays it here, over the text model's stand-in. */
async function writeScript({ options, ...fields }: JsonRecord): Promise<JsonRecord> {
  // Turns keys such as source_text into sourceText, at the top level only. Options come last and
  // win over a field of the same name.
  const camelCased = Object.entries({ ...fields, ...toRecord(options) }).map(([key, value]) => [
    key.replace(/_(\w)/g, (_match, letter: string) => letter.toUpperCase()),
    value,
  ])
  const request = Object.fromEntries(camelCased) as ScriptGenerationRequest
  if (request.responseMode === 'spreadsheet_column_mapping') {
    // The source text has to be JSON already, as it is put in unquoted: ["Shot"] becomes
    // {"columns":["Shot"]}.
    return { spreadsheet_column_mapping: answerColumnMapping(`{"columns":${request.sourceText}}`) }
  }
  const model = await startTextModelStandIn()
  const writer = new GeminiNovelAssetProvider({ keys: { getTextProviderConfig: () => model.configFor('gemini') }, fetch })
  // Each script starts a model of its own, which is closed whether the writing succeeds or fails.
  const { script, shotGroupingPlan, usage } = await writer.generateScript(request).finally(() => model.close())
  return { script, shot_grouping_plan: shotGroupingPlan, usage }
}
