import { expect, test } from 'vitest'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript } from '../sample-scripts'
import { buildMentionCandidates } from './mention-candidates'
import { isTitleCard, listWrittenOnCard } from './title-cards'

const candidates = buildMentionCandidates({
  ...createSampleScript([]),
  characters: ['Nora', '小满', '蓮'].map((name) => createSampleAsset({ id: name, kind: 'character', name })),
  scenes: ['Moon Harbour', '青瓦镇', '灯台'].map((name) => createSampleAsset({ id: name, kind: 'scene', name })),
  props: ['鱼碗'].map((name) => createSampleAsset({ id: name, kind: 'prop', name })),
})

test.each([
  ['White letters on a black ground: The Lamp at Moon Harbour', ['Moon Harbour']],
  ['Title card over black, “Nora’s Lamp”', ['Nora']],
  ['Nora holds a sign against a plain white background, the words “Moon Harbour” on it', ['Moon Harbour']],
  ['Black card: "Forty years"', []],
  ['黑底白字片名《青瓦镇的鱼碗》', ['青瓦镇', '鱼碗']],
  ['《青瓦镇的鱼碗》', ['青瓦镇', '鱼碗']],
  ['黑屏，浮现字幕“小满，九岁”', ['小满']],
  ['黒い画面に白い文字で「灯台」', ['灯台']],
])('%s only names %j', (frame, names) => {
  expect(isTitleCard(frame)).toBe(true)
  expect(listWrittenOnCard(frame, candidates).map(({ name }) => name)).toEqual(expect.arrayContaining(names))
  expect(listWrittenOnCard(frame, candidates)).toHaveLength(names.length)
})

test.each([
  'Nora reads a letter at Moon Harbour',
  'Nora in a black coat plays a card on the table',
  'The black water of Moon Harbour, a title of nobility in her hand',
  '小满在青瓦镇的黑板上写字',
  '《鱼碗》摊开在青瓦镇的石桌上',
  '夜里的青瓦镇，一片漆黑，墙上有字',
  '黑底木招牌上写着金字“青瓦镇”',
  '灯台前的小站，冬季。门上方挂着白底木牌，写着“柳条沟”',
  'Nora on a black horse, the words “Moon Harbour” on her lips',
  'Nora lays a white card on the table. It says “Moon Harbour”',
  '黒い服の蓮が灯台で手紙の文字を読む',
  'At Moon Harbour somebody kneels on the white ground and gathers the letters',
  'The blank screen of a laptop lights the room as she hunts for words',
  'A few words are shouted against black clouds over Moon Harbour',
])('%s is a scene', (frame) => expect(isTitleCard(frame)).toBe(false))

test.each([
  ['片名“小满的鱼碗”出现在青瓦镇的河面上', ['小满', '鱼碗']],
  ['小满走过青瓦镇，标题《鱼碗》浮现', ['鱼碗']],
  ['The title “Nora” fades in over Moon Harbour', ['Nora']],
  ['Nora looks up at the title “Nora’s Lamp”', []],
  ['海の上にタイトル「灯台」が浮かぶ', ['灯台']],
  ['小满说：“鱼碗！”', []],
  ['題名の画面。濃い青の背景に、白い筆文字で「灯台の鈴」と出る。', ['灯台']],
  ['蓮が言う。「灯台へ行こう」', ['灯台']],
  ['Nora asks: "Was it at Moon Harbour?" and sits down', ['Moon Harbour']],
  ['Nora sits in the inn "Moon Harbour"', []],
  ['“小满走进青瓦镇。”', []],
  ['Nora faces a black screen at Moon Harbour, and words run across it', []],
  ['青瓦镇的电脑黑屏了，小满低头写字', []],
])('a title beside people or places only names: %s', (frame, names) => {
  expect(listWrittenOnCard(frame, candidates).map(({ name }) => name)).toEqual(names)
})
