/*
 * Plays the cloud's assistant: tells who may use it, lists its one model, runs chat steps and
 * bills them in credits. A chat step passes the checks, gets a scripted answer, is measured and
 * priced, and is paid for before its events are returned. Its bill is kept under the request's
 * idempotency key, by which the status route finds it later.
 */
import { toText } from '#schema/record-reading'
import type { AssistantAccessState, AssistantBillingRecord, CloudAssistantModel } from '#schema/records/assistant-engines'
import type { Route } from '../loopback-service'
import { ScriptedAssistant } from '../text-model/assistant/scripted-assistant'
import { chatToolProtocol, measureStep, streamEvents } from '../text-model/assistant/tool-protocols'
import { type CloudDesk, cloudRefusal } from './cloud-desk'

/** The cloud's model, with who may use the assistant and what a step costs. A test changes these as it likes. */
export class CloudAssistant extends ScriptedAssistant {
  access: Exclude<AssistantAccessState['reason'], 'unavailable'> = 'open'
  readonly model: CloudAssistantModel = {
    model_id: 'assistant-model-1',
    model_name: 'Corvel',
    available: true,
    pricing_version: 'assistant-prices-1',
    input_credits_per_million: 100,
    output_credits_per_million: 400,
    context_window: 256_000,
    default_output_tokens: 8192,
  }
  /** By the key of their request. */
  readonly bills = new Map<string, AssistantBillingRecord>()

  get isAllowed(): boolean {
    return this.access === 'open' || this.access === 'allowed'
  }
}

/** Steps: "assistant-access", "assistant-models", "assistant-status", and "assistant" for a step of the model. */
export function assistantRoutes({ accounts, credits, idempotency }: CloudDesk, assistant: CloudAssistant): Route[] {
  // Taking these out once is fine because both references are readonly, so edits to the model's
  // fields still show. `access` gets replaced and must be read through `assistant` for each
  // request.
  const { model, bills } = assistant
  return [
    {
      method: 'GET',
      path: '/v1/assistant/access',
      step: 'assistant-access',
      // Can be asked without signing in, and user_id is then null. A header that is present must
      // hold a valid token, or the request is refused.
      answer: (request) => ({
        json: {
          allowed: assistant.isAllowed,
          reason: assistant.access,
          user_id: request.headers.authorization ? accounts.of(request).id : null,
        },
      }),
    },
    {
      method: 'GET',
      path: '/v1/assistant/models',
      step: 'assistant-models',
      answer(request) {
        accounts.of(request)
        return { json: { models: [model] } }
      },
    },
    {
      method: 'GET',
      path: /^\/v1\/assistant\/requests\/(?<id>[^/]+)$/,
      step: 'assistant-status',
      answer(request) {
        accounts.of(request)
        // The id in the path is the idempotency key of the chat request. A key without a bill
        // reads as failed.
        const usage = bills.get(request.params.id ?? '')
        return { json: { status: usage ? 'succeeded' : 'failed', usage } }
      },
    },
    {
      method: 'POST',
      path: '/v1/assistant/chat/completions',
      step: 'assistant',
      answer(request, charge) {
        const { id: accountId } = accounts.of(request)
        const key = toText(request.headers['idempotency-key'])
        if (!key) throw cloudRefusal(400, 'VALIDATION_ERROR', 'The request carries no idempotency key.')
        if (!assistant.isAllowed) throw cloudRefusal(403, 'AGENT_ACCESS_DISABLED', 'The assistant is not open to this account.')
        if (request.headers['x-tovan-pricing-version'] !== model.pricing_version) {
          throw cloudRefusal(409, 'AGENT_CLOUD_PRICE_CHANGED', 'The price has changed.')
        }
        // The account is part of the scope, so equal keys of two accounts don't share an answer. A
        // repeated request gets the first answer and isn't charged again.
        return idempotency.once(`assistant:${accountId}`, key, async () => {
          const step = await assistant.answer(chatToolProtocol.read(request))
          const usage = measureStep(request, step)
          // Prices are per million tokens, and the sum is rounded up once. With 10,000 tokens in
          // and 2,000 out, (1,000,000 + 800,000) / 1e6 gives 1.8, so 2 credits.
          const price = Math.ceil((usage.input * model.input_credits_per_million + usage.output * model.output_credits_per_million) / 1e6)
          const bill = {
            task_id: `assistant-task-${bills.size + 1}`,
            input_tokens: usage.input,
            output_tokens: usage.output,
            credits: price,
          }
          // Throws 402 when the balance is too low. Coming before the bill is stored, it leaves no
          // bill and no charge behind, and the key is free for another try.
          credits.consume(accountId, price, { reason: '', generation_operation: 'assistant_chat', generation_task_id: bill.task_id })
          bills.set(key, bill)
          charge({ model: model.model_id, amount: price, unit: 'credits', taskId: bill.task_id })
          // The bill follows the protocol's own events as an extra one with empty `choices`, so it
          // adds no text to the answer.
          return streamEvents([...chatToolProtocol.events(step, usage, request), { choices: [], tovan_billing: bill }], step.pauseMs)
        })
      },
    },
  ]
}
