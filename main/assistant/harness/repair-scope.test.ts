import { expect, test } from 'vitest'
import { keepsDialogue } from './repair-scope'

const english = '[0-3s] Sarah (firmly): "Father!" [3-7s] Adoniram (gruffly): "I ain\'t got nothin\' to say."'
const chinese = '[0-2秒] 爷爷（画外音，沙哑）：“什么颜色？” [2-3.5秒] 小满（干脆）：“好。”'
const japanese = '[5-8s] 兵十（思い出したように）：「そうそう、なあ加助」 [8-10s] 加助（のんびりと）：「ああん?」'

test.each([
  { dialogue: english, prompt: '@Sarah calls: “Father!” He mutters, “I ain’t got nothin’ to say.”', keeps: true },
  { dialogue: english, prompt: 'Speech: Adoniram: "I ain\'t got nothin\' to say."', keeps: false },
  { dialogue: english, prompt: 'Speech: Sarah: "Father!"\nSpeech: Adoniram: "I have nothing to say."', keeps: false },
  { dialogue: english, prompt: 'Adoniram: "I ain\'t got nothin\' to say." Sarah: "Father!"', keeps: false },
  { dialogue: chinese, prompt: '对白：爷爷（画外音）：“什么颜色？”\n对白：小满："好！"', keeps: true },
  { dialogue: chinese, prompt: '对白：爷爷（画外音）：“什么颜色？”\n画面：小满好像点头。', keeps: false },
  { dialogue: japanese, prompt: 'Speech: 兵十 (off-screen): "そうそう、なあ加助"\nSpeech: 加助: "ああん？"', keeps: true },
  { dialogue: japanese, prompt: 'Speech: 兵十: "なあ、加助"\nSpeech: 加助: "ああん？"', keeps: false },
  { dialogue: 'Barnaby (brisk): "Right."', prompt: 'Barnaby stands on the right. Speech: Barnaby says: Right.', keeps: true },
  { dialogue: 'Barnaby (brisk): "Right."', prompt: 'Barnaby stands on the right.', keeps: false },
  { dialogue: '小满：“罗师傅！”', prompt: '画面：@罗师傅 转身，小满看着罗师傅走远。', keeps: false },
  { dialogue: 'Ann: He said "go" to me.', prompt: 'Ann: They said "go" to me.', keeps: false },
  { dialogue: '哈哈哈！', prompt: 'She laughs.', keeps: true },
])('$dialogue is kept in $prompt: $keeps', ({ dialogue, prompt, keeps }) => {
  expect(keepsDialogue({ dialogue, prompt: dialogue }, prompt)).toBe(keeps)
})

test('a clip that was ordered in words of its own may go on to say them', () => {
  const shot = { dialogue: 'Ann: At last.', prompt: '@Ann climbs the stairs. "Finally," she sighs.' }
  const spoken = ['A calm stair. "Finally," Ann sighs.', 'Ann: At last.', 'A calm stair. "So tired," Ann sighs.']
  expect(spoken.map((prompt) => keepsDialogue(shot, prompt))).toEqual([true, true, false])
})
