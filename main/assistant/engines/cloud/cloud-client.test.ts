import { expect, onTestFinished, test, vi } from 'vitest'
import { startCloudStandIn } from '../../../../stand-ins/cloud'
import { createAssistantCloudFetch } from '../../access'
import { openTestRuntime, WAIT } from '../../test-runtime'
import { stepCredits } from '../builtin/step-budget'
import { watchBilling } from './billing-stream'
import { AssistantCloudClient } from './cloud-client'

async function open() {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const account = cloud.accounts.create({ username: 'ann', password: 'password' })
  const credential = { token: cloud.accounts.issueToken(account), baseUrl: cloud.origin }
  // Mocks, so that a test can swap the credential for a single call and count the invalidations.
  const session = { getCredential: vi.fn(() => credential), invalidateCredential: vi.fn(async () => {}) }
  const client = new AssistantCloudClient(session, createAssistantCloudFetch({ system: fetch, direct: fetch }))
  const studio = await openTestRuntime({ userId: account.id, engines: { cloud: client } })
  const { model_id: cloudModelId, pricing_version: pricingVersion } = cloud.assistant.model
  return {
    ...studio,
    cloud,
    session,
    // Resolves once the run is over, with the state that the assertions then read.
    ask: () => studio.request({ source: 'cloud', cloudModelId, pricingVersion }).then(() => studio.ended()),
    submissions: () => cloud.requests.filter(({ step }) => step === 'assistant').length,
    charged: () => cloud.ledger.charges.reduce((sum, { amount }) => sum + amount, 0),
  }
}

test('every step is settled at what the service charged', async () => {
  const { ask, charged, submissions } = await open()
  const { error, run, pendingRequests = [] } = await ask()
  // No error, no request left open, and two paid submissions for the one question.
  expect([error, pendingRequests, submissions()]).toEqual([undefined, [], 2])
  expect(run?.usage).toMatchObject({ cloudCredits: charged(), reservedCredits: 0, reservedTokens: 0 })
})

// The last column follows from how a request fails. A status below 500 settles it at once without
// a charge, so nothing is looked up. A 503 or a broken stream leaves it open until one status
// request tells the outcome.
test.each([
  [{ kind: 'fail', status: 402 }, 'AGENT_CLOUD_INSUFFICIENT_CREDITS', 0],
  [{ kind: 'fail', status: 402, message: 'AGENT_ACCESS_DISABLED' }, 'AGENT_ACCESS_DISABLED', 0],
  [{ kind: 'fail', status: 401 }, 'AGENT_CLOUD_AUTH_REQUIRED', 0],
  [{ kind: 'fail', status: 503 }, 'AGENT_CLOUD_UNAVAILABLE', 1],
  [{ kind: 'cut', when: 'midway' }, 'AGENT_CLOUD_NETWORK_FAILED', 1],
  [{ kind: 'cut', when: 'after' }, 'AGENT_CLOUD_NETWORK_FAILED', 1],
] as const)('%o is %s, is sent once, and is looked up %i times', async (fault, code, lookUps) => {
  const { ask, cloud, session, state, charged, submissions } = await open()
  cloud.faults.at('assistant', fault)
  expect((await ask()).error).toBe(code)
  // The run can end before the look-up has settled its request, so the reservation is polled until
  // it is back at 0.
  await expect.poll(() => state().run?.usage, WAIT).toMatchObject({ cloudCredits: charged(), reservedCredits: 0 })
  // One submission in every case shows that a failed request isn't repeated, which could charge
  // twice.
  expect([submissions(), cloud.requests.filter(({ step }) => step === 'assistant-status').length]).toEqual([1, lookUps])
  expect(session.invalidateCredential).toHaveBeenCalledTimes(code === 'AGENT_CLOUD_AUTH_REQUIRED' ? 1 : 0)
})

test('nothing is sent at a changed price, or for another account', async () => {
  const { ask, cloud, session, submissions } = await open()
  // The script runs while the first submission is being answered, so the next check of the
  // credential meets another token and stops the run before a second submission.
  cloud.assistant.script(() => {
    session.getCredential.mockReturnValueOnce({ token: 'of another', baseUrl: cloud.origin })
    return { calls: [{ name: 'get_project_context' }] }
  })
  expect((await ask()).error).toBe('AGENT_ACCESS_CHANGED')
  cloud.assistant.model.pricing_version = 'dearer'
  expect((await ask()).error).toBe('AGENT_CLOUD_PRICE_CHANGED')
  // The one submission is from the first question. The second fails when the turn loads the
  // catalog, before anything paid is sent.
  expect(submissions()).toBe(1)
})

test('a long input reserves at its higher rates', () => {
  const rates = { input_credits_per_million: 100, output_credits_per_million: 400 }
  const long = { long_context_threshold: 10_000, long_context_input_multiplier: 4, long_context_output_multiplier: 2 }
  const pricing = { model_id: '', model_name: '', available: true, pricing_version: '', ...rates, ...long }
  // At the threshold, 10,000 tokens at 100 and 8,192 at 400 per million make 1 + 3.28, rounded up
  // to 5. One token more applies the multipliers to the whole input and output: 4.0004 + 6.55,
  // rounded up to 11.
  expect([10_000, 10_001].map((tokens) => stepCredits(pricing, tokens, 8192))).toEqual([5, 11])
})

test('a billing record is found in pieces of any size, and without its line feed', async () => {
  const record = { task_id: '任务', input_tokens: 1, output_tokens: 2, credits: 3 }
  // The first line names the billing field but is no JSON and must be passed over. The last one
  // has no line feed.
  const text = `data: {tovan_billing\n\ndata: [DONE]\n\ndata: ${JSON.stringify({ tovan_billing: record })}`
  const onRecord = vi.fn()
  // Single bytes also cut the characters of the task id, which take three bytes each in UTF-8.
  const bytes = ReadableStream.from([...Buffer.from(text)].map((byte) => Uint8Array.of(byte)))
  expect(await new Response(watchBilling(bytes, onRecord, () => new Error())).text()).toBe(text)
  expect(onRecord).toHaveBeenCalledExactlyOnceWith(record)
})
