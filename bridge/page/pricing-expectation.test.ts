/*
 * Runs a table of cases through `withPricingExpectation`, over a stub that records each request
 * and hands out prepared answers. A case asks for its accounts first, then sends one priced and
 * one unpriced request. Only those last two are compared, and the unpriced one must arrive
 * unchanged.
 */
import { expect, test } from 'vitest'
import { withPricingExpectation } from './pricing-expectation'

const account = {
  imageModels: [{ id: 'sketch', pricingVersion: 'v1' }, { id: 'free' }],
  videoModels: [{ id: 'sketch', pricingVersion: 'v2' }],
  scriptModels: [],
}
/**
 * `sketch` has v1 among the images and v2 among the videos: the video one is expected. `free` has
 * no version, so no entry.
 */
const shown = { sketch: 'v2' }

const cases = [
  { name: 'adds nothing before an account was shown', accounts: [], input: { prompt: 'x' }, sent: { prompt: 'x' } },
  { name: 'adds the versions shown', accounts: [account], input: { prompt: 'x' }, sent: { prompt: 'x', cloudPricingVersions: shown } },
  { name: 'takes the newest account', accounts: [account, {}], input: {}, sent: { cloudPricingVersions: {} } },
  { name: 'keeps an empty record', accounts: [account], input: { cloudPricingVersions: {} }, sent: { cloudPricingVersions: {} } },
]
for (const { name, accounts, input, sent } of cases) {
  test(`pricing expectation: ${name}`, async () => {
    const requests: unknown[][] = []
    // A copy, since `shift` empties it while `accounts` is still looped over and counted.
    const answers: unknown[] = [...accounts]
    const send = withPricingExpectation(async (request, args) => {
      requests.push([request, ...args])
      return answers.shift()
    })
    for (const _ of accounts) await send('capabilities.getCloudGenerationAccount', [])
    await send('capabilities.generateImage', [input])
    await send('capabilities.hasImageGenerationRun', ['run'])
    expect(requests.slice(accounts.length)).toEqual([
      ['capabilities.generateImage', sent],
      ['capabilities.hasImageGenerationRun', 'run'],
    ])
  })
}
