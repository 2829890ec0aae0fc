import { expect, test } from 'vitest'
import { composeImageGenerationPromptDetailed } from '../prompts/images/image-prompt'
import { composeGenerationPrompt, resolveLocalImagePromptConfig } from './local-image-prompt'

const composedSheets = import.meta.glob<string>('../prompts/composed/image-*-sheet.*.txt', {
  query: '?raw',
  import: 'default',
  eager: true,
})
const compose = (prompt: string, targetKind?: string) => composeGenerationPrompt(prompt, resolveLocalImagePromptConfig(targetKind, prompt))

test.each(Object.entries(composedSheets))('%s, which holds its rules, gets no more', (_path, prompt) => {
  expect(compose(prompt)).toBe(prompt.trim())
})

test.each([
  ['A harbour at dawn', undefined, 'primary source of truth'],
  ['A young woman', 'character_sheet', 'one approved human character'],
  ['CHARACTER SHEET of a tabby cat, an animal', undefined, 'species or machine type'],
  ['港口的场景参考图', undefined, 'one approved environment'],
  ['A lantern', 'prop_ref', 'one complete approved prop'],
])('%s gets the rules of its kind', (prompt, targetKind, rule) => {
  expect(compose(prompt, targetKind)).toContain(rule)
})

test.each([
  ['Ann in a red coat, full length', 'character'],
  ['安走在雨里', 'character'],
  ['雨の中の灯台', 'scene'],
  ['A lantern on a pier', 'prop'],
] as const)('"%s" with a picture of a %s to go by is no sheet', (prompt, referenceRole) => {
  const references = [{ blobHash: 'sha256:a', referenceRole, referenceName: 'Ann', mentionText: '@Ann' }]
  const request = composeImageGenerationPromptDetailed({ prompt, references }).prompt
  expect(compose(request)).toContain('primary source of truth')
})

test('a long prompt loses the rules, not its own words', () => {
  expect(compose('x'.repeat(12_000))).toBe('x'.repeat(12_000))
})
