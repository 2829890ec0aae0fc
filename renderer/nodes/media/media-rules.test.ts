/*
 * Checks the rules by which media nodes are read: whether a node is untouched, whether it has
 * something to generate from, how a video's failure is worded, and when a stored size counts. The
 * functions are called directly on plain data, without rendering a card.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import { findText } from '../../foundation/texts/messages'
import { hasCanvasMediaGenerationInput, isCanvasMediaIdlePlaceholder } from './canvas-media-placeholder'
import { getNodeMedia } from './node-media'
import { getVideoErrorMessage } from './video-failure'

const t = (key: string) => findText(key)?.en ?? key

// Blank text counts as none, so an address of two spaces leaves the node idle, while a run's id
// alone does not.
test.each([
  { data: { status: 'idle', imageUrl: '  ' }, isIdle: true },
  { data: { status: 'idle', generationRunId: 'run' }, isIdle: false },
  { data: { status: 'idle', canvasRole: 'external_reference' }, isIdle: false },
  { data: { status: 'complete' }, isIdle: false },
])('$data is untouched: $isIdle', ({ data, isIdle }) => expect(isCanvasMediaIdlePlaceholder(data)).toBe(isIdle))

test.each<{ data: JsonRecord; hasInput: boolean }>([
  { data: { prompt: ' ' }, hasInput: false },
  { data: { sourceScriptPrompt: 'Rain' }, hasInput: true },
  { data: { manualReferenceImages: [{}] }, hasInput: true },
  { data: { promptMentionReferencePolicy: { sceneRef: { id: 'harbour' } } }, hasInput: true },
  { data: { referencePolicy: { characterRefs: [], styleProfileId: ' ' } }, hasInput: false },
])('$data is something to generate from: $hasInput', ({ data, hasInput }) => {
  expect(hasCanvasMediaGenerationInput(data)).toBe(hasInput)
  // One incoming connection is enough, whatever the data says.
  expect(hasCanvasMediaGenerationInput(data, 1)).toBe(true)
})

test('a failure names whoever generated', () => {
  // The status is 'complete' on purpose: the message depends on the error, not on the status.
  const failure = { status: 'complete', generationError: 'x', generationErrorCode: 'INSUFFICIENT_CREDITS' }
  const reason = getVideoErrorMessage(failure, t)
  expect(reason).toMatch(/credits/i)
  expect(getVideoErrorMessage({ ...failure, generationProvider: 'runway' }, t)).toBe(`Runway · ${reason}`)
  expect(getVideoErrorMessage({ status: 'complete' }, t)).toBeUndefined()
})

test('a size counts only when it is one', () => {
  const sizeOf = (imageWidth: unknown) => getNodeMedia({ type: 'image-generation', data: { imageWidth, imageHeight: 99.6 } }).resolution
  expect(sizeOf(200.2)).toEqual({ width: 200, height: 100 })
  // The height is valid each time, so a bad width alone discards the whole size.
  expect([sizeOf(0), sizeOf('200'), sizeOf(Number.NaN)]).toEqual([undefined, undefined, undefined])
})
