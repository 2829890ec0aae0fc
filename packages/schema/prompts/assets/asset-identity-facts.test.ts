import { expect, test } from 'vitest'
import { findNormaliserFault } from '../../hostile-values'
import { toList, toText } from '../../record-reading'
import {
  normalizeCharacterAssetIdentityFacts,
  normalizePropAssetIdentityFacts,
  normalizeSceneAssetIdentityFacts,
} from './asset-identity-facts'

const characters = [
  ['black hair, front, side and back views, white background, soft studio lighting, 不佩戴首饰', 'black hair'],
  ['专业角色设定图：同一位女剑客，真实的金属护腕，包含近照与特写，无文字、无标签', '女剑客，金属护腕'],
  ['红色长袍，保持自然站姿，腰间佩剑', '红色长袍，腰间佩剑'],
  ['Black coat, maintaining a neutral pose, silver dagger. Grey eyes!', 'Black coat，silver dagger；Grey eyes'],
  ['An old man using a cane, hunched posture', 'An old man using a cane，hunched posture'],
  ['柔和的五官，柔和均匀的侧光，顶光照明', '柔和的五官'],
  ['Soft light-brown hair, softly diffused side light, backpack', 'Soft light-brown hair，backpack'],
  ['Create a character sheet for Lin: tall, do not add weapons', 'tall'],
  ['Create a character sheet for a red-haired pirate, gold tooth', 'a red-haired pirate，gold tooth'],
]
for (const [text, facts] of characters) {
  test(`keeps "${facts}" of "${text}"`, () => expect(normalizeCharacterAssetIdentityFacts(text!)).toBe(facts))
}

test('rewords camera and studio language of places and objects', () => {
  expect(normalizeSceneAssetIdentityFacts('大远景全景中的旧码头，较深景深，真实 180 度反向机位')).toBe(
    '旧码头，前中后景关系清楚，严格180度反向机位',
  )
  expect(normalizeSceneAssetIdentityFacts('Scene reference view: old pier, photographic exposure , fog')).toBe(
    'old pier, tonal baseline, fog',
  )
  expect(
    normalizePropAssetIdentityFacts(
      '一盏铜灯的专业器物参考展示，一件完整可见、居中放置的旧灯，略呈正面三分之四角度，孤立置于纯白或中性背景中，金属呈哑光表面响应，锈斑分布自然。',
    ),
  ).toBe('一盏铜灯，一件旧灯，哑光表面特征，锈斑分布稳定。')
})

const fragments = [
  ...characters.flatMap(([text]) => text!.split(/(?<=[，,。.；])/u)),
  '大远景全景中的',
  '真实相机旋转',
  '一件完整可见、',
  '居中放置的',
  '孤立于中性背景，',
  'product photography reflections',
]
const normalisers = { normalizeCharacterAssetIdentityFacts, normalizeSceneAssetIdentityFacts, normalizePropAssetIdentityFacts }
for (const [name, normalize] of Object.entries(normalisers)) {
  test(`${name} has nothing left to do on its own result`, () => {
    const normalizeValue = (value: unknown) => normalize(toText(value) || toList(value).map(toText).join(''))
    expect(findNormaliserFault(normalizeValue, fragments)).toBeUndefined()
  })
}
