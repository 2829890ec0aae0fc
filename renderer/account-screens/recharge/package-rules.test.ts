/*
 * Pins down the rules behind the recharge table: the order of models, what credits buy, the
 * columns per provider, the sharing of rows and the reading of a typed amount. The cases are plain
 * calls without rendering, with sample models as input.
 */
import { expect, test } from 'vitest'
import type { BillingPackage } from '#bridge/billing'
import type { CloudGenerationAccount, CloudVideoModel } from '#schema/generation/cloud-account'
import { sampleVideoModel } from '#schema/generation/sample-cloud-models'
import { packageGenerationModels, packageGenerationQuantity, selectedModelVariant } from './package-models'
import { collapsedModelRows, packageColumns, readCustomAmount } from './package-rules'

/**
 * Only the two model lists are filled in, as `packageGenerationModels` reads nothing else from the
 * account.
 */
const videoRows = (...videoModels: CloudVideoModel[]) =>
  packageGenerationModels({ videoModels, imageModels: [] } as Partial<CloudGenerationAccount> as CloudGenerationAccount).video

test('preferred models lead, and the others keep their order', () => {
  const rows = videoRows(...['a', 'video-model-1', 'b', 'video-model-seedance-2-5'].map((id) => sampleVideoModel(id)))
  expect(rows.map(({ id }) => id)).toEqual(['video-model-seedance-2-5', 'video-model-1', 'a', 'b'])
})

/**
 * A price of 0 has to end as null; dividing by it would promise an infinite number of seconds.
 */
const free = { creditsPerSecond: 0, creditsPer10SecondsByResolution: {}, creditsPer30SecondsByResolution: {} }
test.each([
  ['whole clips of five seconds', sampleVideoModel('a'), 15],
  ['clips of the least length', sampleVideoModel('a', { limits: { minDurationSeconds: 8 } }), 16],
  ['nothing at an old price', sampleVideoModel('a', { pricingState: 'snapshot' }), null],
  ['nothing at a price of 0', sampleVideoModel('a', { pricing: free }), null],
  ['nothing that is priced by its source', sampleVideoModel('video-upscale-a'), null],
])('35 credits buy %s', (_name, model, seconds) => {
  // With no choice made, the default resolution decides, hence `720p` in each case, priced or not.
  const { variant } = selectedModelVariant(videoRows(model)[0]!, 'video', {})
  expect([variant.resolution, packageGenerationQuantity(35, variant)]).toEqual(['720p', seconds])
})

test('columns follow the price in yuan and show the price of the provider', () => {
  const offer = (id: string, priceCents: number, stripePriceCents: number | null) =>
    ({ id, priceCents, stripePriceCents, currency: 'CNY', stripeCurrency: 'USD' }) as BillingPackage
  // Given out of order on purpose. `small` has no card price, and `test_001` has one but still
  // can't be bought by card.
  const packages = [offer('large', 900, 10), offer('small', 500, null), offer('test_001', 1, 50)]
  // Takes the chosen provider first, then the accepted ones.
  const shown = (...choice: ['stripe' | 'wechatpay', string[]]) =>
    packageColumns(packages, ...choice).map(({ cents, currency, canBuy }) => `${cents} ${currency} ${canBuy}`)
  expect(shown('stripe', ['stripe'])).toEqual(['50 USD false', 'null USD false', '10 USD true'])
  expect(shown('wechatpay', ['stripe'])).toEqual(['1 CNY false', '500 CNY false', '900 CNY false'])
})

// In the first case four rows are free, six videos are capped at 4 and there is one image. Half
// would be 2, but one image can fill only one row, so videos get 4 - 1 = 3.
test.each([
  [4, { video: 6, image: 1 }, { video: 3, image: 1 }],
  [8, { video: 6, image: 1 }, { video: 4, image: 1 }],
  [5, { video: 5, image: 5 }, { video: 3, image: 2 }],
  [4, { video: 1, image: 6 }, { video: 1, image: 3 }],
  [-2, { video: 5, image: 5 }, { video: 0, image: 0 }],
])('room for %i rows is shared among %o', (room, counts, rows) => expect(collapsedModelRows(room, counts)).toEqual(rows))

test('a custom amount is whole yuan within the limits, and goes as fen', () => {
  // From 10 to 5000 yuan in steps of 10; both ends are allowed.
  const read = (text: string) => readCustomAmount(text, { minAmountCents: 1000, maxAmountCents: 500_000, stepAmountCents: 1000 })
  expect(['10', '0010', '５０', '5000'].map(read)).toEqual([1000, 1000, 5000, 500_000])
  // `filter` keeps what was read as an amount, so an empty list means that each text was refused.
  expect(['', '15', '5010', '12.5', '1,000', '-10', ' 10'].filter(read)).toEqual([])
})
