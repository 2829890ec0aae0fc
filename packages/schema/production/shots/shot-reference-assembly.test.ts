import { expect, test } from 'vitest'
import type { AssetAttachmentRecord, WorldAssetRevisionSnapshot, WorldBundle } from '../../records/world'
import { appendWorldContinuityReferences } from '../continuity-references'
import { characterPerformanceSummary, compactPerformanceSummary } from '../performance-summary'
import { createDefaultShotGenerationContract } from './shot-generation-contract'
import { assembleWorldShotReferences, type ShotReferenceInput } from './shot-reference-assembly'

const character = (id: string, fields: object = {}) => ({
  id,
  name: id.toUpperCase(),
  dna: { profile: '短发，穿灰色风衣' },
  primarySheetBlobHash: `${id}-sheet`,
  voiceProfile: { sampleBlobHash: `${id}-voice`, name: '旁白', gender: 'female', bindingSource: 'automatic' },
  revision: 9,
  ...fields,
})
const entity = (id: string) => ({ id, name: id, description: null, metadata: {}, revision: 4 })
const attachments = (parentId: string, ...roles: string[]) =>
  roles.map(
    (role, index) =>
      ({ id: `${parentId}-${index}`, parentId, role, label: null, blobHash: `${parentId}-${role}` }) as AssetAttachmentRecord,
  )
const shared = (id: string, kind: string, fields: object = {}) => ({
  id,
  kind,
  label: null,
  blobHash: id,
  styleProfileId: null,
  generationSource: {},
  revision: 2,
  ...fields,
})
const bundle = {
  world: {
    id: 'w1',
    name: '月港',
    style: { profiles: [{ id: 'p1', name: 'Ink', stylePrompt: 'Ink wash', styleRefBlobs: ['own', 'cover', 'look'] }] },
  },
  characters: [character('a'), character('b'), character('c', { primarySheetBlobHash: null })],
  characterAssets: attachments('b', 'other', 'sheet'),
  scenes: [entity('s1')],
  sceneAssets: attachments('s1', 'generation_reference', 'wide', 'door'),
  props: [entity('p1')],
  propAssets: attachments('p1', 'front', 'back', 'side', 'top'),
  sharedAssets: [
    shared('cover', 'style_ref', { generationSource: { source: 'bundled_world_style_preset', presetId: 'guofeng_ink' } }),
    shared('look', 'style_ref', { styleProfileId: 'p1' }),
    shared('old-door', 'continuity_anchor', { label: '门' }),
    shared('door', 'continuity_anchor', { label: ' 门 ' }),
  ],
  assetImageVersions: [],
} as unknown as WorldBundle
const snapshot = (fields: Partial<WorldAssetRevisionSnapshot>) =>
  ({ entityKind: 'character', entityId: 'a', assetRole: 'character_sheet', ...fields }) as WorldAssetRevisionSnapshot
const snapshots = [1, 2, 5].map((entityRevision) => snapshot({ entityRevision, blobHash: `a-sheet-r${entityRevision}` }))

const assemble = (input: Partial<ShotReferenceInput>) =>
  assembleWorldShotReferences(bundle, { worldId: 'w1', shotId: 'shot', ...input }, snapshots)
const blobs = (input: Partial<ShotReferenceInput>) => assemble(input).references.map(({ blobHash }) => blobHash)

test('speakers come first, then the other characters, the scene, the props, the style and the guide board', () => {
  const input = {
    speakingCharacterIds: ['b', 'b'],
    characterRefs: [{ id: 'a', revision: 3 }, { id: 'b' }],
    sceneId: 's1',
    propIds: ['p1'],
    motionBoardBlobHash: 'board',
  }
  expect(blobs(input)).toEqual([
    'b-sheet',
    'b-voice',
    'a-sheet-r2',
    's1-wide',
    's1-door',
    'p1-front',
    'p1-back',
    'p1-side',
    'look',
    'own',
    'board',
  ])
  const { references, ...result } = assemble(input)
  expect(result).toEqual({ shotId: 'shot', worldId: 'w1', styleProfileId: 'p1', stylePrompt: 'Ink wash', warnings: [] })
  expect(references.slice(0, 3)).toStrictEqual([
    {
      kind: 'character_sheet',
      blobHash: 'b-sheet',
      uri: 'tovan://blob/b-sheet',
      entityId: 'b',
      entityType: 'character',
      entityName: 'B',
      required: true,
      attachmentId: 'b-1',
      revision: 9,
      label: 'character_sheet',
      performanceSummary: '短发，穿灰色风衣',
    },
    {
      kind: 'voice_profile',
      blobHash: 'b-voice',
      uri: 'tovan://blob/b-voice',
      entityId: 'b',
      entityType: 'character',
      entityName: 'B',
      required: true,
      revision: 9,
      label: 'voice_profile',
      voiceProfileName: '旁白',
      voiceTraits: 'none',
      voiceGender: 'female',
      performanceSummary: '短发，穿灰色风衣',
    },
    expect.objectContaining({ blobHash: 'a-sheet-r2', revision: 2 }),
  ])
  expect(references[3]).toMatchObject({ label: 'wide', attachmentId: 's1-1', revision: 4 })
})

const missing: { name: string; input: Partial<ShotReferenceInput>; warnings: string[] }[] = [
  {
    name: 'entities of another world',
    input: { speakingCharacterIds: ['x'], sceneRef: { id: 'x' }, propIds: ['x'] },
    warnings: ['角色 x 不在当前世界中。', '场景 x 不在当前世界中。', '道具 x 不在当前世界中。'],
  },
  { name: 'a character without a sheet', input: { characterIds: ['c'] }, warnings: ['角色「C」缺少角色设定图。'] },
  {
    name: 'a character that had no sheet at a locked revision, and has none now',
    input: { characterRefs: [{ id: 'c', revision: 1 }] },
    warnings: ['角色「C」在锁定版本 r1 没有可用设定图。'],
  },
  {
    name: 'an unknown style and a required guide board',
    input: { styleProfileId: 'gone', requireMotionBoard: true },
    warnings: ['风格方案 gone 不在当前世界中，已回退到默认风格。', '缺少可选分镜导板；将以角色、场景、道具参考和 Shot 提示词为主生成。'],
  },
]
for (const { name, input, warnings } of missing) {
  test(`warns of ${name}`, () => expect(assemble(input).warnings).toEqual(warnings))
}

test('where nothing is known of a locked revision, the present media are sent', () => {
  const locked = {
    characterRefs: [{ id: 'b', revision: 1 }],
    speakingCharacterIds: ['b'],
    voiceProfileRef: { id: 'b', revision: 2 },
    sceneRef: { id: 's1', revision: 3 },
  }
  const { references, warnings } = assemble(locked)
  expect(references).toEqual(assemble({ speakingCharacterIds: ['b'], sceneId: 's1' }).references)
  expect(warnings).toEqual([])
})

test('over the limit the last references are left out, with one warning a kind, and style images take no place', () => {
  const { references, warnings } = assemble({ speakingCharacterIds: ['a'], characterIds: ['b', 'b'], propIds: ['p1'], maxReferences: 2 })
  expect(references.map(({ blobHash }) => blobHash)).toEqual(['a-sheet', 'a-voice', 'look', 'own'])
  expect(warnings).toEqual(['参考素材数量已达到上限 2，已跳过角色设定图。', '参考素材数量已达到上限 2，已跳过道具参考图。'])
})

test('a style override replaces the profile, and a preset cover is never sent', () => {
  expect(
    assemble({ styleProfileId: 'gone', styleOverride: { prompt: 'Clay', negativePrompt: 'gloss', styleRefBlobs: ['cover', '', 'mine'] } }),
  ).toMatchObject({
    stylePrompt: 'Clay',
    styleNegativePrompt: 'gloss',
    references: [{ blobHash: 'mine' }],
    warnings: [],
  })
  expect(assemble({ styleOverride: {} })).not.toHaveProperty('styleProfileId')
})

test('a shot that joins its neighbours gets their anchors on top of the limit', () => {
  const assembly = assemble({ maxReferences: 0, styleOverride: {} })
  const contract = { ...createDefaultShotGenerationContract(), dependency: 'shared_anchor' as const }
  const transition = { incoming: { type: 'cut' as const, anchorId: '门' }, outgoing: { type: 'cut' as const, anchorId: '门' } }
  expect(appendWorldContinuityReferences(assembly, bundle, { ...contract, transition }).references).toMatchObject([
    { blobHash: 'door', label: '门', continuityBoundary: 'both', required: true },
  ])
  const lost = { incoming: { type: 'cut' as const, anchorId: '窗' }, outgoing: { type: 'cut' as const } }
  expect(appendWorldContinuityReferences(assembly, bundle, { ...contract, transition: lost }).warnings).toEqual([
    '连续性锚点「窗」尚未生成或未绑定到当前 World。',
  ])
  expect(appendWorldContinuityReferences(assembly, bundle, { ...contract, transition, dependency: 'independent' })).toBe(assembly)
})

const summaries = [
  {
    name: 'ends with a whole word',
    texts: [
      `${'Narrow stone platform of a closed country station '.repeat(2)}and a waiting-room beside it with a low tin roof over a row of three green doors and a bell`,
    ],
    expected: `${'Narrow stone platform of a closed country station '.repeat(2)}and a waiting-room`,
  },
  {
    name: 'ends before a number that it has no room for',
    texts: [
      `${'Weathered New England farm house '.repeat(3)}from a year around 1900 or later under a wide roof of cedar shingles that nobody has mended`,
    ],
    expected: `${'Weathered New England farm house '.repeat(3)}from a year around`,
  },
  {
    name: 'keeps what follows a space in Chinese',
    texts: [`${'甲'.repeat(14)} ${'乙'.repeat(90)}`],
    expected: `${'甲'.repeat(14)} ${'乙'.repeat(33)}`,
  },
  { name: 'takes the first text that says anything', texts: [' ', 4, ' 短发 \n 灰衣 '], expected: '短发 灰衣' },
  { name: 'ends at a late clause', texts: [`${'甲'.repeat(30)}，${'乙'.repeat(90)}`], expected: '甲'.repeat(30) },
  { name: 'ignores an early clause', texts: [`${'甲'.repeat(5)}，${'乙'.repeat(90)}`], expected: `${'甲'.repeat(5)}，${'乙'.repeat(42)}` },
  {
    name: 'tells what a Japanese verb belongs to',
    texts: [
      '人間、女の子、白い木綿の寝間着、その上にはおった、裾が足首に届く大きすぎる紺の厚い毛織りの外套、折り返した長い袖、黒いゴム長靴。',
    ],
    expected: '人間、女の子、白い木綿の寝間着、その上にはおった、裾が足首に届く大きすぎる紺の厚い毛織りの外套',
  },
  {
    name: 'tells a Japanese sentence to its verb',
    texts: [
      '川にかかる単線の古い鉄橋。長さ約六十メートルで、真ん中の二十メートルほどが抜け、両岸から橋げたの端が突き出している。手前は砂利。',
    ],
    expected: '川にかかる単線の古い鉄橋。長さ約六十メートルで、真ん中の二十メートルほどが抜け、両岸から橋げたの端が突き出している',
  },
  {
    name: 'tells what a Chinese 的 belongs to',
    texts: [
      `人类，青年男性，身形高瘦，黑色短发，长方脸，浓眉，一双总是沾着机油的，指节粗大的手，洗旧的蓝布工装，${'口袋里插着一把旧尺子，'.repeat(5)}`,
    ],
    expected: '人类，青年男性，身形高瘦，黑色短发，长方脸，浓眉，一双总是沾着机油的，指节粗大的手，洗旧的蓝布工装',
  },
  {
    name: 'tells what an English adjective belongs to',
    texts: [
      'Postman, sunburnt face, blue jacket bleached by salt, a thick hemp rope around the waist, black boots, carrying a long, narrow basket of letters, barefoot, with a limp and a cough and a dog that barks at him',
    ],
    expected: 'Postman, sunburnt face, blue jacket bleached by salt, a thick hemp rope around the waist, black boots',
  },
  { name: 'says nothing without a text', texts: [null, ''], expected: undefined },
]
for (const { name, texts, expected } of summaries) {
  test(`a performance summary ${name}`, () => expect(compactPerformanceSummary(...texts)).toBe(expected))
}

test.each([
  {
    looks: [
      '人类，青年男性，长方脸，颧骨微高，两颊和下巴长满浓密杂乱的黑色大胡子，身形高瘦。',
      '人类，青年男性，长方脸，颧骨微高，下颌刮得光洁，身形高瘦。',
    ],
    told: [
      '人类，青年男性，两颊和下巴长满浓密杂乱的黑色大胡子，长方脸，颧骨微高，身形高瘦',
      '人类，青年男性，下颌刮得光洁，长方脸，颧骨微高，身形高瘦',
    ],
  },
  {
    looks: [
      'Human, young woman, an oval face, and copper-red hair pinned up high.',
      'Human, young woman, an oval face, and loose copper-red hair.',
    ],
    told: ['Human, young woman, copper-red hair pinned up high, an oval face', 'Human, young woman, loose copper-red hair, an oval face'],
  },
  {
    looks: ['人間、少女、丸い顔、大きな黒い目。', '人間、少女、丸い顔、大きな黒い目。'],
    clothes: ['赤い着物、黄色の帯。', '白い喪服、黄色の帯。'],
    told: ['人間、少女、赤い着物、丸い顔、大きな黒い目。黄色の帯', '人間、少女、白い喪服、丸い顔、大きな黒い目。黄色の帯'],
  },
  {
    looks: ['Human, elderly man, with a broad weathered face.', 'Human, young man, with a broad open face.'],
    clothes: ['Blue coat.', 'Grey shirt.'],
    told: ['Human, elderly man, with a broad weathered face, Blue coat', 'Human, young man, with a broad open face, Grey shirt'],
  },
])('whoever has several looks is told by what makes this one: $told.0', ({ looks, clothes, told }) => {
  const characters = looks.map((visualDescription, index) =>
    character(`look-${index}`, { name: ['Ann', 'Ann·later'][index], dna: { visualDescription, wardrobe: clothes?.[index] } }),
  )
  const world = { characters, assetImageVersions: [] } as unknown as WorldBundle
  expect(looks.map((look, index) => characterPerformanceSummary(world, `look-${index}`, 'sha256:1', look))).toEqual(told)
})

test('a voice is told by what the story said of its speaker first, so that it is told the same in each clip of each chapter', () => {
  const voiceProfile = { sampleBlobHash: 'voice', name: 'Ann', bindingSource: 'automatic' }
  const looks = [
    { name: 'Ann·aged', createdAt: '2026-02-01', trait: 'gentle' },
    { name: 'Ann', createdAt: '2026-01-01', trait: 'authoritative' },
    { name: 'Ann·bride', createdAt: '2026-01-01', trait: 'calm' },
  ].map(({ trait, ...look }) =>
    character(look.name, { ...look, dna: { voiceDirection: { ageGroup: 'young', language: 'en', traits: [trait] } }, voiceProfile }),
  )
  const world = { ...bundle, characters: [...looks, character('b')] } as never
  const told = looks.map(({ id }) => {
    const { references } = assembleWorldShotReferences(world, { worldId: 'w1', shotId: 'shot', speakingCharacterIds: [id] })
    return references.flatMap(({ voiceTraits }) => voiceTraits ?? [])
  })
  expect(told).toEqual([['authoritative'], ['authoritative'], ['authoritative']])
})

test('a voice that the user has picked is told no age by the look, unless somebody asks for one', () => {
  const sampleBlobHash = 'picked'
  const tellAge = (bindingSource: string, tags: string[]) => {
    const dna = { visualDescription: '老年の男性', voiceWish: { sampleBlobHash, tags } }
    const old = character('old', { dna, voiceProfile: { sampleBlobHash, name: 'Ann', bindingSource } })
    const world = { ...bundle, characters: [old] } as never
    const { references } = assembleWorldShotReferences(world, { worldId: 'w1', shotId: 'shot', speakingCharacterIds: ['old'] })
    return references.find(({ kind }) => kind === 'voice_profile')?.performanceSummary
  }
  expect([tellAge('manual', []), tellAge('manual', ['elderly']), tellAge('automatic', [])]).toEqual([undefined, '老年の男性', '老年の男性'])
})

test('the voice of a group is one of many, and as old as all its members are', () => {
  const voiceDirection = { ageGroup: 'child', language: 'en', traits: [] }
  const children = character('children', {
    dna: { subjectForm: 'group', visualDescription: 'Seven, one in an old man’s hat', voiceDirection },
  })
  const world = { ...bundle, characters: [children] } as never
  const { references } = assembleWorldShotReferences(world, { worldId: 'w1', shotId: 'shot', speakingCharacterIds: ['children'] })
  expect(references.find(({ kind }) => kind === 'voice_profile')).toMatchObject({ isGroup: true, performanceSummary: 'child' })
})

test('a place that has changed is told by what has changed, also in its picture', () => {
  const yard = (id: string, name: string, visualDescription: string) => ({ ...entity(id), name, metadata: { visualDescription } })
  const scenes = [
    yard('s1', 'yard·burnt', 'Small yard, by the road, a grey house, black beams'),
    yard('s2', 'yard', 'Small yard, by the road, a grey house'),
  ]
  const { references } = assembleWorldShotReferences({ ...bundle, scenes } as never, { worldId: 'w1', shotId: 'shot', sceneId: 's1' })
  expect(references[0]?.performanceSummary).toBe('Small yard, by the road, black beams, a grey house')
})
