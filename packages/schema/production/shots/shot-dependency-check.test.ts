/*
 * Pins down which dependent shots are refused and with which message. A table gives a raw
 * contract, its references and, for a refusal, the expected text; a loop normalizes the contract
 * and turns each row into a test. A separate test compares several requests that name the same
 * anchor.
 */
import { expect, test } from 'vitest'
import {
  assertDependentShotContinuityReference,
  assertSharedAnchorMediaConsistency,
  SEQUENTIAL_INCOMING_STATE_REQUIRED_MESSAGE,
  SHARED_ANCHOR_ID_REQUIRED_MESSAGE,
  SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE,
  type ShotContinuityReference,
} from './shot-dependency-check'
import { normalizeShotGenerationContract } from './shot-generation-contract'

/**
 * The media argument is spread last, so it can also override role, boundary or label: `lastFrame`
 * narrows `both` to `incoming` that way.
 */
const anchor = (id: string, media: ShotContinuityReference): ShotContinuityReference => ({
  referenceRole: 'continuity',
  continuityBoundary: 'both',
  label: id,
  ...media,
})
const lastFrame = anchor('previous-last-frame:shot_1', { continuityBoundary: 'incoming', blobHash: 'a' })
/**
 * Names a different anchor at each end, so a row passes only with references for both `door` and
 * `lamp`.
 */
const shared = { dependency: 'shared_anchor', transition: { incoming: { anchorId: 'door' }, outgoing: { anchorId: 'lamp' } } }

const checks = [
  { name: 'an independent shot', contract: { dependency: 'independent' }, references: [] },
  {
    name: 'a sequential shot without a state',
    contract: { dependency: 'sequential' },
    references: [lastFrame],
    error: SEQUENTIAL_INCOMING_STATE_REQUIRED_MESSAGE,
  },
  {
    name: 'a sequential shot with a frame for its other end',
    contract: { dependency: 'sequential', continuity: { incomingState: 'seated' } },
    references: [{ ...lastFrame, continuityBoundary: 'outgoing' }],
    error: SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE,
  },
  {
    name: 'a sequential shot with the last frame',
    contract: { dependency: 'sequential', continuity: { incomingState: 'seated' } },
    references: [lastFrame],
  },
  {
    name: 'a shared anchor without an id',
    contract: { dependency: 'shared_anchor' },
    references: [lastFrame],
    error: SHARED_ANCHOR_ID_REQUIRED_MESSAGE,
  },
  {
    name: 'a shared anchor without its media',
    contract: shared,
    references: [anchor('door', { blobHash: 'a' })],
    error: `${SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE} Missing outgoing anchor "lamp".`,
  },
  {
    name: 'shared anchors with their media',
    contract: shared,
    references: [anchor('door', { blobHash: 'a' }), anchor('lamp', { url: 'b' })],
  },
]
for (const { name, contract, references, error } of checks) {
  test(`${name} is ${error ? 'refused' : 'accepted'}`, () => {
    // Normalizing fills in the continuity and transition parts. On a bare `{ dependency:
    // 'sequential' }` the check would otherwise fail with a TypeError instead of its own message.
    const check = () => assertDependentShotContinuityReference(normalizeShotGenerationContract(contract), references)
    // Given an Error object, `toThrow` compares the whole message, so the boundary and anchor
    // named in it are checked too.
    if (error) expect(check).toThrow(new Error(error))
    else expect(check).not.toThrow()
  })
}

test('two shots must feed one anchor the same media, known by its hash before its address', () => {
  const request = (media: ShotContinuityReference) => ({
    contract: normalizeShotGenerationContract(shared),
    references: [anchor('door', media)],
  })
  const same = [request({ blobHash: 'a', url: 'x' }), request({ blobHash: ' a ', url: 'y' })]
  expect(() => assertSharedAnchorMediaConsistency(same)).not.toThrow()
  // The third request has no hash and yields `url:a`, which differs from `blob:a` although the
  // text is the same.
  expect(() => assertSharedAnchorMediaConsistency([...same, request({ url: 'a' })])).toThrow(/ anchorId="door"\.$/u)
})
