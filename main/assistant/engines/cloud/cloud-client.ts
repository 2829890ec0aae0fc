/*
 * Connects the text agent to the cloud's models and keeps account of each paid request. `connect`
 * pins one credential and one price for the whole conversation; every turn checks both again
 * before its first step, and every model request goes through `#submit`. There a request is opened
 * under a fresh id, sent, and settled by the billing record in its stream or by a refusal. Free
 * reads of the catalog and of a request's status share `#read`, with a time limit.
 */
import { randomUUID } from 'node:crypto'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { AssistantBillingRecord, CloudAssistantModel } from '#schema/records/assistant-engines'
import type { CloudCredential } from '../../../account'
import { parseEmbeddedJson } from '../../../db'
import { abortable, assistantUrl, READ_TIMEOUT_MS } from '../../access'
import type { AgentSession, AssistantToolSet } from '../../engine-contract'
import type { TextAgentOptions } from '../builtin/text-agent'
import { readBillingRecord, watchBilling } from './billing-stream'
import { cloudError, watchCloudRequest } from './cloud-errors'

type Credential = Pick<CloudCredential, 'token' | 'baseUrl'>

/**
 * The account can change at any time, so the credential is asked for anew at each check instead of
 * being kept here.
 */
interface CloudSession {
  getCredential(): Credential | null
  invalidateCredential(token: string): Promise<unknown>
}

/** How the paid requests of one connection are signed and booked. */
interface Metering {
  credential: Credential
  pricingVersion: string
  /**
   * Called before the request is sent, so that one whose answer is lost is already known by its
   * id.
   */
  open(requestId: string): void
  /** Without a record the service has refused the request. */
  settle(requestId: string, record?: AssistantBillingRecord): void
}

/** The built-in engine on the cloud's model, which is paid with credits. */
export class AssistantCloudClient {
  readonly #session: CloudSession
  readonly #fetch: typeof fetch

  constructor(session: CloudSession, send: typeof fetch) {
    this.#session = session
    this.#fetch = send
  }

  async catalog(signal?: AbortSignal): Promise<{ models: CloudAssistantModel[] }> {
    const { models } = await this.#read('/models', 'catalog', signal)
    if (!Array.isArray(models)) throw new Error('AGENT_CLOUD_UNAVAILABLE')
    return { models }
  }

  /** Of a request that ended without its billing record. It is over when the status is "succeeded" or "failed". */
  async status(requestId: string): Promise<{ status: string; usage?: AssistantBillingRecord }> {
    // `usage` stays undefined when the service's record is missing or incomplete, whatever the
    // status says.
    const { status, usage } = await this.#read(`/requests/${encodeURIComponent(requestId)}`, 'status')
    return { status: toText(status), usage: readBillingRecord(usage) }
  }

  /** `onRequest` may throw to keep a request from being sent. */
  async connect(
    tools: AssistantToolSet,
    options: TextAgentOptions,
    modelId: string,
    pricingVersion: string,
    onRequest: (requestId: string) => void,
    onReceipt: (requestId: string, usage?: AssistantBillingRecord) => void,
  ): Promise<AgentSession> {
    const credential = this.#credential()
    const metering: Metering = {
      credential,
      pricingVersion,
      // The harness binds the id first. If `onRequest` then throws, `#submit` ends before its
      // fetch.
      open(id) {
        tools.harness.bindCloudRequest(id)
        onRequest(id)
      },
      settle(id, record) {
        onReceipt(id, record)
        // A refusal settles at 0 tokens and 0 credits. A record with 1 input token, 2 output
        // tokens and 3 credits settles at 3 tokens and 3 credits.
        tools.harness.settleCloudRequest(id, record ? record.input_tokens + record.output_tokens : 0, record?.credits ?? 0)
      },
    }
    const [{ createOpenAICompatible }, { connectTextAgent }] = await Promise.all([
      import('@ai-sdk/openai-compatible'),
      import('../builtin/text-agent'),
    ])
    const model = createOpenAICompatible({
      name: 'tovan-corvel',
      apiKey: credential.token,
      baseURL: assistantUrl(credential.baseUrl),
      includeUsage: true,
      // Replaces the provider's own fetch, so no model request gets round the metering.
      fetch: (input, init) => this.#submit(input, init, metering),
    })(modelId)

    return connectTextAgent(tools, options, async (signal) => {
      this.#assertCredential(credential)
      const pricing = (await this.catalog(signal)).models.find(({ model_id, available }) => model_id === modelId && available)
      // A model that is gone or unavailable leaves `pricing` undefined, which differs from the
      // agreed version too and ends the turn with the same error.
      if (pricing?.pricing_version !== pricingVersion) throw new Error('AGENT_CLOUD_PRICE_CHANGED')
      return { model, pricing, maxOutputTokens: pricing.default_output_tokens ?? pricing.max_output_tokens }
    })
  }

  /** Sent once. Unless the service bills it or plainly refuses it, it stays open until `status` tells what became of it. */
  async #submit(input: Parameters<typeof fetch>[0], init: RequestInit | undefined, metering: Metering): Promise<Response> {
    const { credential, pricingVersion } = metering
    const signal = init?.signal ?? undefined
    // Both checks come before `open`, so a changed account or a cancelled turn leaves no open
    // request behind.
    this.#assertCredential(credential)
    signal?.throwIfAborted()
    const id = randomUUID()
    metering.open(id)
    const headers = new Headers(init?.headers)
    // The key is the id under which the request was opened, the same one that `status` asks about
    // later.
    headers.set('Idempotency-Key', id)
    headers.set('X-Tovan-Pricing-Version', pricingVersion)
    const { fail } = watchCloudRequest(signal)
    const failSubmission = (error: unknown) => Promise.reject(fail('submit', error))
    // A failed fetch doesn't settle the request, since the service may have received it all the
    // same.
    const response = await this.#fetch(input, { ...init, headers, redirect: 'error' }).catch(failSubmission)

    if (!response.ok) {
      // The body is read before anything is settled. If reading it fails, the request stays open
      // even with a status below 500.
      const text = await response.text().catch(failSubmission)
      // Before a sign-out takes the conversation's journal out of reach.
      if (response.status < 500) metering.settle(id)
      throw await this.#refusal(response.status, text, credential)
    }
    if (!response.body) throw new Error('AGENT_CLOUD_UNAVAILABLE')
    // A stream that breaks off before its record settles nothing, and the consumer gets the
    // explained error.
    const events = watchBilling(
      response.body,
      (record) => metering.settle(id, record),
      (error) => fail('stream', error),
    )
    return new Response(events, { status: response.status, headers: response.headers })
  }

  async #read(path: string, phase: string, cancel?: AbortSignal): Promise<JsonRecord> {
    const credential = this.#credential()
    const timeout = AbortSignal.timeout(READ_TIMEOUT_MS)
    // The caller's signal and the time limit both end the read; `timeout` is kept apart so that
    // the catch can tell which of them it was.
    const signal = cancel ? AbortSignal.any([cancel, timeout]) : timeout
    const { log, fail } = watchCloudRequest(cancel)
    try {
      const init: RequestInit = { headers: { Authorization: `Bearer ${credential.token}` }, redirect: 'error', signal }
      const response = await abortable(this.#fetch(assistantUrl(credential.baseUrl, path), init), signal)
      const text = await abortable(response.text(), signal)
      // The account may have changed during the wait. An answer fetched for the earlier one is
      // then discarded.
      this.#assertCredential(credential)
      log({ phase, status: response.status })
      if (!response.ok) throw await this.#refusal(response.status, text, credential)
      const answer = parseEmbeddedJson(text)
      if (!answer) throw new Error('AGENT_CLOUD_UNAVAILABLE')
      return toRecord(answer)
    } catch (error) {
      throw fail(phase, error, timeout.aborted)
    }
  }

  async #refusal(status: number, body: string, { token }: Credential): Promise<Error> {
    // Awaited, so the rejected token has been dealt with before the caller sees the error.
    if (status === 401) await this.#session.invalidateCredential(token)
    return cloudError(status, body)
  }

  #credential(): Credential {
    const credential = this.#session.getCredential()
    if (!credential) throw new Error('AGENT_CLOUD_AUTH_REQUIRED')
    return credential
  }

  #assertCredential({ token, baseUrl }: Credential): void {
    const current = this.#session.getCredential()
    // After a sign-out `current` is null, its token reads as undefined, and the check fails as it
    // does for another account.
    if (current?.token !== token || current.baseUrl !== baseUrl) throw new Error('AGENT_ACCESS_CHANGED')
  }
}
