import { expect, test } from 'vitest'
import { estimateSpeechSeconds } from './speech-estimate'
import { inferScriptSpeechMode, resolveScriptSpeechMode, resolveSpeechDelivery } from './speech-mode'

const modes = [
  { text: ' ', expected: 'none' },
  ...['无', '（无对白、无旁白。）', 'N/A', 'No dialogue.', 'セリフなし', '—', '……'].map((text) => ({ text, expected: 'none' })),
  { text: '“无”', expected: 'dialogue' },
  { text: '哈哈哈', expected: 'none' },
  { text: '哈哈', expected: 'dialogue' },
  { text: '哈'.repeat(49), expected: 'dialogue' },
  { text: '轰隆！！轰隆', expected: 'none' },
  { text: '哈哈！哈哈！', expected: 'none' },
  { text: '咯吱…咯吱…咯吱！', expected: 'none' },
  { text: '陈伯：救命！救命！救命！', expected: 'dialogue' },
  { text: '林雨：“跑！跑！跑！”', expected: 'dialogue' },
  { text: '甲：“哈哈哈！”乙：“你笑什么？”', expected: 'dialogue' },
  { text: '甲：“哈哈哈！”乙：你笑什么？', expected: 'dialogue' },
  { text: '甲：“哈哈哈！”乙：“嘿嘿嘿”', expected: 'none' },
  { text: `${'“'.repeat(200_000)}走`, expected: 'dialogue' },
  { text: 'No! No! No!', expected: 'dialogue' },
  { text: '林夏：不要不要不要', expected: 'dialogue' },
  { text: 'やめてやめてやめて', expected: 'dialogue' },
  { text: 'Mara: wait wait wait', expected: 'dialogue' },
  { text: 'Lin: "I... I... I..."', expected: 'dialogue' },
  { text: '“え、え、え？”', expected: 'dialogue' },
  { text: '“我、我、我……”', expected: 'dialogue' },
  { text: 'ははは', expected: 'none' },
  { text: 'ha ha ha', expected: 'none' },
  { text: '叮铃铃叮铃铃叮铃铃', expected: 'none' },
  { text: '旁白（低沉）：那年冬天', expected: 'narration' },
  { text: 'Voice-over (calm): That winter', expected: 'narration' },
  { text: '旁白：那年冬天', expected: 'dialogue' },
  { text: '旁白（画外音）：那年冬天', expected: 'offscreen_dialogue' },
  { text: '张三（内心独白，画外音）：怎么办', expected: 'inner_narration' },
  { text: '平太（画面外）：「源じい！」', expected: 'offscreen_dialogue' },
  { text: '源造（心の声）：「油がない」', expected: 'inner_narration' },
]
for (const { text, expected } of modes) {
  test(`"${text.slice(0, 20)}" is ${expected}`, () => expect(inferScriptSpeechMode(text)).toBe(expected))
}

test('an unknown stored mode gives way to the inferred one', () => {
  expect(resolveScriptSpeechMode({ speechMode: 'narration', dialogueOrNarration: '走' })).toBe('narration')
  expect(resolveScriptSpeechMode({ speechMode: 'Narration', dialogueOrNarration: '走' })).toBe('dialogue')
})

const deliveries = [
  { text: '旁白：那年冬天', expected: 'narration' },
  { text: 'ナレーション：あの冬', expected: 'narration' },
  { text: '語り：あの冬', expected: 'narration' },
  { text: '旁白：那年冬天\n张三：走', expected: 'dialogue' },
  { text: 'Amos (narrator, hoarse): “I left.”', expected: 'narration' },
  { text: '鲁迅（旁白）：“我走了。”', expected: 'narration' },
  { text: 'Lin (V.O.): I left.', expected: 'narration' },
  { text: 'Lin (voice-over): I left.', expected: 'narration' },
  { text: '画外音（林夏）：我走了。', expected: 'narration' },
  { text: 'Lin (O.S.): Who is there?', expected: 'offscreen_dialogue' },
  { text: '林夏（OS）：我该走了', expected: 'inner_narration' },
  { text: '林夏（低声）：走', expected: 'dialogue' },
  { text: 'おばあさん（ナレーション、静かに）：「あの冬」', expected: 'narration' },
  { text: 'おばあさん（静かに、語り）：「あの冬」', expected: 'narration' },
  { text: 'Lin (softly, V.O.): I left.', expected: 'narration' },
  { text: 'おばあさん（二階から声だけ、やさしく）：「勝ったのかい」', expected: 'offscreen_dialogue' },
  { text: 'おばあさん（画面の外から）：「勝ったのかい」', expected: 'offscreen_dialogue' },
  { text: '林夏（画外，着急）：等等！', expected: 'offscreen_dialogue' },
  { text: 'Lin (O.S., calling): Wait!', expected: 'offscreen_dialogue' },
  { text: '源さん（静かに語り、画面の外を見て）：「朝霧だ」', expected: 'dialogue' },
] as const
for (const { text, expected } of deliveries) {
  test(`"${text}" is performed as ${expected}`, () => expect(resolveSpeechDelivery('dialogue', text)).toBe(expected))
}

const estimates = [
  { text: undefined, expected: 0 },
  { text: '我们快走', expected: 4 / 4.5 },
  { text: "we don't go home", expected: 1.6 },
  { text: '张三（低声）：“我们快走”', expected: 4 / 4.5 },
  { text: '[0-2秒] @张三：我们[2-4秒]旁白：快走', expected: 4 / 4.5 },
  { text: '他说：“走”就出门了', expected: 7 / 4.5 },
  { text: 'ハル：「スーパーヒーローだ」', expected: 9 / 7.5 },
  { text: "Nora: I'm leaving now.", expected: 3 / 2.5 },
  { text: 'Nora (softly): Come at 10:30. (She turns away.)', expected: 4 / 2.5 },
  { text: '[A door slams] Nora: "(sighs) Who is there?" [Steps]', expected: 3 / 2.5 },
  { text: '陆景川：我们（停顿）快走。【他转身离开】', expected: 4 / 4.5 },
  { text: '音效：远处的雷声\n甲：“哈哈哈！”\n乙：“你笑什么？”', expected: 4 / 4.5 },
  { text: 'ルカ：“【鑑定】”', expected: 2 / 4.5 },
  { text: '砰！砰！', expected: 0 },
]
for (const { text, expected } of estimates) {
  test(`speaking "${text}" takes ${expected.toFixed(2)} s`, () => expect(estimateSpeechSeconds(text)).toBeCloseTo(expected, 10))
}
