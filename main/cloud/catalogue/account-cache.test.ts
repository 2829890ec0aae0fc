import { expect, test, vi } from 'vitest'
import { Catalogue } from '../../../stand-ins/cloud/generation/catalogue'
import { openTestCloud } from '../test-cloud'
import { normalizePricingDetails } from './read-pricing'

test('readers share one fetch for a minute, and only under the same credential', async () => {
  const { provider, cloud, credential, sent } = await openTestCloud()
  const read = () => provider.getAccountInfo(false)
  await Promise.all([read(), read()])
  await read()
  expect(sent('capabilities')).toHaveLength(1)
  vi.setSystemTime(Date.now() + 61_000)
  await read()
  expect(sent('capabilities')).toHaveLength(2)

  const other = cloud.accounts.create({ username: 'tom', password: 'secret-password' })
  cloud.credits.grant(other.id, 7, { reason: 'gift' })
  credential.token = cloud.accounts.issueToken(other)
  expect((await read()).balanceCredits).toBe(1007)
})

test('a busy service gives an account without models, which is soon asked for again', async () => {
  const { provider, cloud } = await openTestCloud()
  cloud.faults.at('capabilities', { kind: 'fail', status: 503 }, { times: 6 })
  expect(await provider.getAccountInfo(false)).toMatchObject({ balanceCredits: 1000, videoModels: [], scriptGenerationCredits: null })
  vi.setSystemTime(Date.now() + 11_000)
  expect((await provider.getAccountInfo(false)).scriptGenerationCredits).toBe(5)
})

test.for([{ markup_bps: 10_000 }, { max_seconds: 15 }])('a tariff with %j is dropped, and the other prices stay', (change) => {
  const listed = JSON.stringify(new Catalogue().describe().generation_models.find(({ id }) => id.endsWith('2-5')))
  const model = JSON.parse(listed)
  const { video_input_tariff, ...others } = normalizePricingDetails(model).basePricing!
  Object.assign(model.base_pricing.video_input_tariff, change)
  expect([video_input_tariff?.version, normalizePricingDetails(model).basePricing]).toEqual(['tariff-1', others])
})
