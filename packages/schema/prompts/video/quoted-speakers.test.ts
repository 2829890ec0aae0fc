import { expect, test } from 'vitest'
import { findQuotedSpeakers } from './quoted-speakers'

const NAMES = ['Ann', 'Ben', 'Old Lin', '安娜', '阿本', 'ハル', 'レン']

test.each([
  ['@Ann stands at the window. Ann says: "It is raining."', 'Ann'],
  ['@Ann at the window.\nAnn (softly): "It is raining."', 'Ann'],
  ['"It is raining," Ann says, and turns to Ben. "Come," he whispers.', 'Ann'],
  ['Ann turns to Ben and says, "Go." "Now?" asks Ben.', 'Ann Ben'],
  ['Close on Ann at the wheel. She says: "Hold on."', 'Ann'],
  ['Ben rows while Ann shouts "Left!"', 'Ann'],
  ['Old Lin hugs Ben and says softly, "You came."', 'Old Lin'],
  ['安娜站在窗前，轻声说道：“下雨了。”阿本回答：“是啊。”', '安娜 阿本'],
  ['Ann lowers the lamp and sighs: "At last."', 'Ann'],
  ['安娜笑了笑：“好啊。”', '安娜'],
  ['安娜看着阿本说：“走吧。”', '安娜'],
  ['安娜站在窗前。她低声说：“下雨了。”', '安娜'],
  ['安娜对阿本喊：“快跑！”', '安娜'],
  ['安娜放下灯，她低声说：“下雨了。”', '安娜'],
  ['ハルが窓辺に立つ。ハル（小声）「雨だね」', 'ハル'],
  ['ハルが窓辺で「雨だね」とつぶやく。レンは「うん」と答える。', 'ハル レン'],
  ['ハルが振り返る。「帰ろう」と言う。', 'ハル'],
  ['ハルがレンに言う：「行こう」', 'ハル'],
  ['ハルが黙っている。「行こう」とレンが言う。', 'レン'],
  ['「雨だね」と言いながらハルが歩く。ハルは「うん」と答える。', 'ハル'],
  ['安娜听阿本说：“走吧。”', '阿本'],
  ['安娜听完笑着说：“好。”', '安娜'],
  ['Ann hears Ben and says: "Come in."', 'Ann'],
  ['Ann puts a hand on her heart: "I promise."', 'Ann'],
])('%s is spoken by %s', (prompt, speakers) => {
  expect(findQuotedSpeakers(prompt, NAMES).join(' ')).toBe(speakers)
})

test.each([
  'Ann opens a book called "The Sea, the Sea".',
  'Ann stands under a sign that says "OPEN".',
  'Ann holds a letter. It reads: "Come home."',
  'Ann thinks: "Will he ever come?"',
  'A voice on the radio says to Ann: "Go home."',
  'Ann listens as the radio says: "Storm tonight."',
  'Ann hears a voice: "Run!"',
  'Ann holds up a placard: "Save our river!"',
  'Subtitle under Ann: "Three years later."',
  'Ann types: "I am late."',
  '安娜听见有人喊：“快跑！”',
  '安娜举着牌子：“救救河流！”',
  'ハルはレンの「行こう」という声を聞く。',
  'ハルはラジオを聞く。「嵐が来ます」とアナウンサーが言う。',
  'Ann opens the letter: "Come home, my dear."',
  'Ann waits. The old man nods. He says: "Come in."',
  'Ann waits. "Come in," says the old man.',
  'Ben\'s boat, the "Ann", leaves the harbour.',
  '安娜走过写着“面馆”的招牌。',
  '安娜心想：“他会来吗？”',
  '广播对安娜说：“请回家。”',
  '安娜收到消息：“你在哪？”',
  '安娜站在门口。老人说：“进来吧。”',
  '阿本把信递给安娜，她双手微微发抖，轻声说：“四十年了。”',
  'Old Lin sits by the fire. Ann hands Ben the letter, and he says: "At last."',
  '安娜翻开《海》，书名旁写着“完”。',
  'ハルが「ただいま」と書かれた札を見る。',
  'ハルは「もう帰ろう」と思う。',
  '声がハルに「行け」と言う。',
  'ハルが『坊っちゃん』を読む。',
])('nobody speaks in %s', (prompt) => {
  expect(findQuotedSpeakers(prompt, NAMES)).toEqual([])
})
