import { expect, test } from 'vitest'
import {
  buildAssetReferencePrompt,
  containsApplicationOwnedAssetLayout,
  inferAssetSheetKind,
  SCENE_REFERENCE_TEMPLATE_EN,
} from './asset-sheet-templates'
import { inferAssetCharacterSubjectForm } from './character-identity'

// Composed prompts are stored and read again, so each wording must lead back to the sheet that it belongs to.
const sheets = [
  { kind: 'character', form: 'human', facts: '年轻女性；黑色短发', factsEn: 'young woman. Black bob', sheet: 'character' },
  { kind: 'character', form: 'animal', facts: '阿黄，毛色暗黄', factsEn: 'Dull yellow coat', sheet: 'animal_character' },
  { kind: 'character', form: 'robot', facts: '家务机器人', factsEn: 'household robot', sheet: 'character', rebuilt: false },
  { kind: 'scene', facts: '旧码头', factsEn: 'old pier', sheet: 'scene' },
  { kind: 'prop', facts: '铜灯', factsEn: 'copper lamp', sheet: 'prop' },
] as const
for (const { kind, facts, factsEn, sheet, ...character } of sheets) {
  for (const [language, description] of [
    ['zh', facts],
    ['en', factsEn],
  ] as const) {
    test(`finds the ${language} ${'form' in character ? character.form : kind} sheet again`, () => {
      const subjectForm = 'form' in character ? character.form : undefined
      const prompt = buildAssetReferencePrompt(kind, description, language, { subjectForm })
      expect(inferAssetSheetKind(prompt)).toBe(sheet)
      expect(containsApplicationOwnedAssetLayout(prompt, sheet)).toBe(!('rebuilt' in character))
      if (subjectForm) expect(inferAssetCharacterSubjectForm([prompt])).toBe(subjectForm)
    })
  }
}

test('without facts the template stands alone', () => {
  expect(buildAssetReferencePrompt('scene', ' \n', 'ja')).toBe(SCENE_REFERENCE_TEMPLATE_EN)
})

const wordings = [
  { prompt: 'A character turnaround for the hero', kind: 'character' },
  { prompt: 'CHARACTERSHEET, three views', kind: 'character' },
  { prompt: 'animal character sheet beside a scene reference', kind: 'animal_character' },
  { prompt: 'environment design reference of a harbour', kind: 'scene' },
  { prompt: '道具多角度设定图：铜灯', kind: 'prop' },
  { prompt: 'A harbour at dawn', kind: undefined },
]
for (const { prompt, kind } of wordings) {
  test(`reads "${prompt}"`, () => expect(inferAssetSheetKind(prompt)).toBe(kind))
}

test('recognises the grids of older prompts by their cell names', () => {
  const scene = (cells: string) => containsApplicationOwnedAssetLayout(`场景设定图，2 行 2 列：${cells}`, 'scene')
  expect(scene('C1 正面、C2、C3、C4 俯视')).toBe(true)
  expect(scene('C10 正面、C4 俯视')).toBe(false)
  expect(containsApplicationOwnedAssetLayout('道具设定图，2×3 网格，顶视与底视', 'prop')).toBe(true)
})
