import { expect, test } from 'vitest'
import { createDefaultShotGenerationContract, type ShotGenerationContract } from './shot-generation-contract'
import { getGeneratedScriptShotLinkIssues } from './shot-link-issues'
import type { LinkedShot } from './shot-link-record'
import {
  findGeneratedScriptShotLinks,
  normalizeGeneratedScriptShotLinks,
  reconcileGeneratedScriptShotLinks,
  resolveGeneratedScriptShotLinks,
} from './shot-links'

const contract = createDefaultShotGenerationContract()
const shot = (index: number, changes: Partial<LinkedShot> = {}): LinkedShot => ({
  id: `s${index}`,
  index,
  visualDescription: `Beat ${index}`,
  generationContract: contract,
  ...changes,
})
const shots = [shot(1), shot(2), shot(3)]
const normalize = (...links: unknown[]) => normalizeGeneratedScriptShotLinks(links, shots)

const endpoints = [
  { name: 'ids', link: { fromShotId: ' s1 ', to_shot_id: 's2' }, bound: 's1→s2' },
  { name: 'indexes, one of them a text', link: { fromShotIndex: '2', toShotIndex: 2.6 }, bound: 's2→s3' },
  { name: 'an index beside a stale id', link: { fromShotId: 'old', fromShotIndex: 1, toShotId: 's2' }, bound: 's1→s2' },
  { name: 'a fractional text', link: { fromShotIndex: '1.5', toShotIndex: 2 }, bound: undefined },
  { name: 'shots that are not neighbours', link: { fromShotId: 's1', toShotId: 's3' }, bound: undefined },
]
for (const { name, link, bound } of endpoints) {
  test(`a link with ${name} ${bound ? `joins ${bound}` : 'is dropped'}`, () => {
    expect(normalize(link).map(({ fromShotId, toShotId }) => `${fromShotId}→${toShotId}`)).toEqual(bound ? [bound] : [])
  })
}

test('the first of two links for one cut is kept, with its texts cut and its blanks dropped', () => {
  const first = { id: ' ', fromShotId: 's1', toShotId: 's2', action_bridge: ` ${'a'.repeat(1300)}`, transition: { type: ' fade ' } }
  const links = normalize(first, { ...first, id: 'second' })
  expect(links).toHaveLength(1)
  expect(links[0]).toMatchObject({
    id: 'script_shot_link:s1:s2',
    transition: { type: 'cut' },
    referenceMode: 'editorial_only',
    status: 'ready',
  })
  expect(links[0]?.actionBridge).toHaveLength(1200)
})

test('a link whose transition disagrees with a shot asks for a review', () => {
  const link = { fromShotId: 's1', toShotId: 's2', transition: { type: 'cut', motif: 'rain' } }
  expect(normalize(link)[0]?.status).toBe('needs_review')
})

const rebased = [
  { name: 'one chain over old ids is bound by position', ids: ['a', 'b', 'b', 'c'], bridges: ['one', 'two'] },
  { name: 'a broken chain is not', ids: ['a', 'b', 'x', 'c'], bridges: [] },
  { name: 'a chain with a current id is not', ids: ['a', 's2', 's2', 'c'], bridges: [] },
]
for (const { name, ids, bridges } of rebased) {
  test(name, () => {
    const links = normalize(
      { id: 'old', fromShotId: ids[0], toShotId: ids[1], audioBridge: 'one' },
      { id: 'old', fromShotId: ids[2], toShotId: ids[3], audioBridge: 'two' },
    )
    expect(links.map((link) => link.audioBridge)).toEqual(bridges)
    expect(links.some((link) => link.id === 'old')).toBe(false)
  })
}

test('a cut without a link gets a fallback in the language of its shots', () => {
  const from = shot(1, { visualDescription: '林雨推门', requiredAssetNames: ['林雨', '信'], directorPlan: { closingFrame: '手扶门把' } })
  const sequential: ShotGenerationContract = { ...contract, dependency: 'sequential' }
  const to = shot(2, { requiredAssetNames: ['信'], generationContract: sequential, directorPlan: { generationMode: 'first_frame_i2v' } })
  expect(resolveGeneratedScriptShotLinks({ shots: [from, to] })).toEqual([
    {
      id: 'script_shot_link:s1:s2',
      fromShotId: 's1',
      toShotId: 's2',
      narrativeBridge: '镜 1 的“林雨推门”引出镜 2 的“Beat 2”。',
      actionBridge: '上一镜 T2「手扶门把」→ 下一镜 T0「未定义」；首个可见反应与动作方向需导演复核。',
      stateBridge: '上一镜出点「手扶门把」→ 下一镜入点「未定义」。',
      visualBridge: 'cut；镜 1 的构图/视线/运动方向须与镜 2 首帧对接，当前为兼容性推导，需复核屏幕方向与光线。',
      audioBridge: '上一镜声音「安静尾音」→ 下一镜声音「安静起音」；需明确 J-cut、L-cut 或硬切。',
      transition: { type: 'cut' },
      referenceMode: 'previous_last_frame',
      continuityAnchor: '共享资产锚点：信；同时锁定上一镜 T2 与下一镜 T0 的姿态、位置和道具状态。',
      status: 'needs_review',
    },
  ])
  const english = [1, 2].map((index) => shot(index, { visualDescription: '桜 waits at 古い駅 until the last train leaves.' }))
  expect(resolveGeneratedScriptShotLinks({ shots: english })[0]?.audioBridge).toMatch(/^Previous sound “quiet tail”/)
})

test('a cut between Japanese shots is told in Japanese, also where an earlier version told it in Chinese', () => {
  const shots = ['源造が浜へおりる。', 'すずが泣いている。'].map((visualDescription, position) => shot(position + 1, { visualDescription }))
  const [link] = resolveGeneratedScriptShotLinks({ shots })
  expect(link?.narrativeBridge).toBe('「源造が浜へおりる。」から「すずが泣いている。」へ続く。')
  const chinese = {
    ...link!,
    narrativeBridge: '镜 1 的“源造が浜へおりる。”引出镜 2 的“すずが泣いている。”。',
    actionBridge: '上一镜 T2「未定义」→ 下一镜 T0「未定义」；首个可见反应与动作方向需导演复核。',
  }
  expect(resolveGeneratedScriptShotLinks({ shots, shotLinks: [chinese] })).toEqual([link])
  const written = { ...chinese, actionBridge: '鈴の音でつなぐ' }
  expect(resolveGeneratedScriptShotLinks({ shots, shotLinks: [written] })[0]?.actionBridge).toBe('鈴の音でつなぐ')
})

test('reconciling makes the shots agree with their links and keeps the outer boundaries', () => {
  const fade = { type: 'fade', motif: 'rain' } as const
  const outer = shot(1, { generationContract: { ...contract, transition: { incoming: { type: 'none' }, outgoing: { type: 'cut' } } } })
  const stored = normalize({ fromShotId: 's1', toShotId: 's2', transition: fade })
  const script = reconcileGeneratedScriptShotLinks({
    title: 'x',
    shots: [outer, shot(2), shot(3, { generationContract: undefined })],
    shotLinks: stored,
  })
  expect(script.title).toBe('x')
  expect(script.shots.map((item) => item.generationContract?.transition)).toEqual([
    { incoming: { type: 'none' }, outgoing: fade },
    { incoming: fade, outgoing: { type: 'cut' } },
    undefined,
  ])
  expect(reconcileGeneratedScriptShotLinks(script)).toStrictEqual(script)
  expect(findGeneratedScriptShotLinks(script, 's1')).toEqual({ incoming: undefined, outgoing: script.shotLinks[0] })
  expect(findGeneratedScriptShotLinks(script, 's3')).toEqual({ incoming: script.shotLinks[1], outgoing: undefined })
})

test('the issues of a link come in their fixed order', () => {
  const [link] = normalize({
    fromShotId: 's1',
    toShotId: 's2',
    referenceMode: 'shared_anchor',
    narrativeBridge: 'x',
    actionBridge: 'x',
    stateBridge: 'x',
    audioBridge: 'x',
  })
  if (!link) throw new Error('No link')
  expect(getGeneratedScriptShotLinkIssues(link, shot(1), shot(2, { generationContract: undefined }))).toEqual([
    'missingVisualBridge',
    'missingContinuityAnchor',
    'toTransitionMismatch',
  ])
})
