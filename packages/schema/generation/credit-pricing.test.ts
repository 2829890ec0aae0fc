import { expect, test } from 'vitest'
import { cloudVideoTaskCredits } from './credit-pricing'
import { sampleBasePricing, sampleVideoModel } from './sample-cloud-models'
import { videoUpscaleCredits } from './super-resolution'
import { decimalUnits, readVideoCreditInput, videoBillingCentiseconds, videoListPriceCredits } from './video-billing'

test('decimals are billed as they are written', () => {
  expect([1.005, 0.005].map(videoBillingCentiseconds)).toEqual([101, 1])
  expect(() => videoBillingCentiseconds(0.004)).toThrow('Invalid video duration')
  expect(decimalUnits(5e-7, 6)).toBe(1n)
  // As floating point numbers, 1.1 × 50 is a little more than 55.
  expect(videoListPriceCredits(1.1, 50, 0)).toBe(55)
})

const discount = { payRateBps: 8500, name: 'Spring', endsAt: null }
const perSecond = sampleVideoModel('per second', {
  discount,
  basePricing: sampleBasePricing({ video_output_credits_per_second: { '720p': 3 }, video_reference_credits_per_second: { '720p': 2 } }),
})
const row = { width: 1280, height: 720, yuan_per_million_tokens: 28, minimum_tokens: Array.from({ length: 12 }, () => 200_000) }
const byTokens = sampleVideoModel('by tokens', {
  discount,
  basePricing: sampleBasePricing({
    video_input_tariff: { version: '1', rows: { '720p:16:9': row }, markup_bps: 10_800, credits_per_cny: 10, max_seconds: 15 },
  }),
})

test.each([
  { name: 'a discount rounds up', model: perSecond, resolution: '720P', seconds: 5, input: 0, credits: 13 },
  { name: 'input video has its own rate', model: perSecond, resolution: '720p', seconds: 5, input: 5, credits: 17 },
  { name: 'list rates shut out the current tables', model: perSecond, resolution: '1080p', seconds: 5, input: 0, credits: undefined },
  { name: 'current prices serve without a list', model: sampleVideoModel('plain'), resolution: '720p', seconds: 5, input: 0, credits: 10 },
  { name: 'tokens are not discounted', model: byTokens, resolution: '720p', seconds: 4.2, input: 10, credits: 98 },
  { name: 'few tokens cost the minimum', model: byTokens, resolution: '720p', seconds: 4, input: 2, credits: 61 },
  { name: 'a short input has no tariff', model: byTokens, resolution: '720p', seconds: 5, input: 1.9, credits: undefined },
  { name: 'a short output has no tariff', model: byTokens, resolution: '720p', seconds: 3, input: 5, credits: undefined },
])('$name', ({ model, resolution, seconds, input, credits }) => {
  expect(cloudVideoTaskCredits(model, resolution, seconds, input, '9:16')).toBe(credits)
})

test('a reference video is billed once, and an edit needs its source', async () => {
  const measure = () => ({ durationSeconds: 2.505, width: 1920, height: 1088 })
  expect(await readVideoCreditInput(['a', 'b', 'a'], measure, { mode: 'edit', sourceBlobHash: 'a' })).toEqual({
    inputVideoSeconds: 5.02,
    sourceVideoSeconds: 2.51,
    sourceAspectRatio: '16:9',
  })
  await expect(readVideoCreditInput(['b'], measure, { mode: 'edit', sourceBlobHash: 'a' })).rejects.toThrow('SOURCE_REQUIRED')
  expect(await readVideoCreditInput(['b'], () => 3, { mode: 'extend', sourceBlobHash: 'a' })).toEqual({ inputVideoSeconds: 3 })
})

test('an enhancement is priced by length, frame rate and size', () => {
  const prices = [
    videoUpscaleCredits(10, 30, '720p'),
    videoUpscaleCredits(10.006, 30),
    videoUpscaleCredits(10, 30.5),
    videoUpscaleCredits(60, 120),
  ]
  expect(prices).toEqual([5, 11, 20, 240])
  expect(() => videoUpscaleCredits(60.001, 30)).toThrow('at most 60 seconds')
})
