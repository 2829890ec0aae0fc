/*
 * Checks the final prompt that is composed from a user's text, the shot's context and the
 * generation settings. The cases follow the choices made on the way: whether the text is kept or
 * wrapped in a brief, how dialogue and sound are worded, and which rules a take is judged by. They
 * also cover composing an already composed prompt again, and texts beyond the length limit. Many
 * of them look at a single labelled line of the result.
 */
import { expect, test } from 'vitest'
import type { VideoPromptContext } from './video-prompt-context'
import { composeVideoGenerationPromptDetailed, dialogueAppearsInPrompt, type VideoPromptInput } from './video-prompt'
import { createDefaultShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { VIDEO_PROMPT_TRUNCATION_MARKER } from './video-prompt-length'

const compose = (input: VideoPromptInput) => composeVideoGenerationPromptDetailed(input).prompt
/**
 * Undefined when no line starts with the label, an ASCII colon and a blank.
 */
const lineOf = (prompt: string, label: string) => prompt.split('\n').find((line) => line.startsWith(`${label}: `))

test('sends an approved prompt as it is, with the present World style in the place of an older one', () => {
  const prompt = 'A man runs.\nStyle exclusions: blur. He falls.\nWorld visual style: ink'
  expect(compose({ prompt, promptShape: 'freeform', durationSeconds: 5 })).toBe('A man runs.\nStyle exclusions: blur. He falls.')
  const styled = compose({ prompt, promptShape: 'freeform', context: { stylePrompt: 'film', cameraMotion: 'pan' } })
  // The dot matches no line break, so this also proves that nothing follows the style line: the
  // camera motion of the context stays out of a freeform prompt.
  expect(styled).toMatch(/^A man runs\.\nHe falls\.\nWorld visual style: film\. .+$/u)
})

/**
 * Without a given shape the text decides: section labels or a bracketed range mark it as
 * structured, a mere "5秒" does not. A given shape wins over the text. The sound of the context
 * shows which way was taken, as it is only added to a brief.
 */
const shapes = [
  { prompt: '主镜头：雨。运镜：推', promptShape: undefined, wraps: false },
  { prompt: '[0 – 4 秒] 雨', promptShape: undefined, wraps: false },
  { prompt: '雨，5秒', promptShape: undefined, wraps: true },
  { prompt: '主镜头：雨。运镜：推', promptShape: 'idea', wraps: true },
  { prompt: '雨', promptShape: 'structured', wraps: false },
]
for (const { prompt, promptShape, wraps } of shapes) {
  test(`${wraps ? 'builds a brief around' : 'keeps the structure of'} "${prompt}" sent as ${promptShape}`, () => {
    const composed = compose({ prompt, promptShape, context: { soundEffect: '雷声' } })
    expect(composed.includes('声音设计: 雷声')).toBe(wraps)
  })
}

test('a composed prompt that is sent again gets new rules in the place of the old ones', () => {
  const context = { dialogueOrNarration: 'Lin: “Go.”' }
  const generationContract = { ...createDefaultShotGenerationContract(), dependency: 'sequential' } as const
  const first = compose({ prompt: 'A man waits.', context, generationContract, durationSeconds: 5 })
  const second = compose({ prompt: first, context, generationContract, durationSeconds: 6 })
  // Equality of the whole text proves that no section or rule was doubled; only the runtime may
  // differ.
  expect(second).toBe(first.replace('Runtime: 5s', 'Runtime: 6s'))
})

/**
 * The words are written out only if the prompt lacks them; otherwise the section points to the
 * dialogue already there. Without audio, the speech mode decides whether the words still guide a
 * performance.
 */
const dialogueSections: { name: string; input: Partial<VideoPromptInput>; context: VideoPromptContext; expected: RegExp }[] = [
  { name: 'new lines', input: {}, context: {}, expected: /^Dialogue or narration: Lin: “Go\.” must keep .+ lip motion naturally\.$/u },
  {
    name: 'lines that the prompt has',
    input: { prompt: 'He says “Go.”' },
    context: {},
    expected: /: the dialogue already written .+ must keep/u,
  },
  { name: 'lines without sound', input: { generateAudio: false }, context: {}, expected: /: Use Lin: “Go\.” only as performance/u },
  {
    name: 'a silent narrator',
    input: { generateAudio: false },
    context: { speechMode: 'narration' },
    expected: /: Do not generate audio for Lin/u,
  },
]
for (const { name, input, context, expected } of dialogueSections) {
  test(`tells how to deliver ${name}`, () => {
    // The defaults come first in both objects, so a case can replace the prompt and add a speech
    // mode to the same line.
    const composed = compose({ prompt: 'A man waits.', ...input, context: { dialogueOrNarration: 'Lin: “Go.”', ...context } })
    expect(lineOf(composed, 'Dialogue or narration')).toMatch(expected)
  })
}

// The noise is moved in front of the shot's own sound effect, and the dialogue section disappears
// with it.
test('a noise that stands in the place of a line is a sound, and a "None" is nothing', () => {
  const composeLine = (dialogueOrNarration: string) =>
    compose({ prompt: 'A man waits.', context: { dialogueOrNarration, soundEffect: 'rain' } })
  expect(lineOf(composeLine('Splash!'), 'Sound design')).toBe('Sound design: Splash!; rain')
  expect(composeLine('Splash!')).not.toContain('Dialogue or narration')
  expect(composeLine('None')).not.toContain('None')
})

test('finds a dialogue in a prompt by its quoted lines', () => {
  expect(dialogueAppearsInPrompt('a "I don\'t\nknow" b', 'Lin: "I don\'t know"')).toBe(true)
  expect(dialogueAppearsInPrompt('Lin: "I don\'t care"', 'Lin: "I don\'t know"')).toBe(false)
  expect(dialogueAppearsInPrompt('anything', '')).toBe(false)
})

/**
 * 31,000 characters, just above the limit of 30,000.
 */
const LONG = 'rain '.repeat(6200)
const ending = { ...createDefaultShotGenerationContract(), continuity: { incomingState: '', outgoingState: 'the door is shut' } }

test('a prompt that is too long loses its middle, also with the times of our own rules in front of it', () => {
  for (const input of [{ promptShape: 'freeform' }, { generationContract: ending }]) {
    const { prompt, truncatedMiddle } = composeVideoGenerationPromptDetailed({ prompt: LONG, ...input })
    expect(truncatedMiddle).toBe(true)
    expect(prompt).toHaveLength(30_000)
    // The marker takes 114 characters, which leaves 29,886 for the text. The head gets 60 percent
    // of them, rounded up from 17,931.6, so the marker starts at 17,932.
    expect(prompt.indexOf(VIDEO_PROMPT_TRUNCATION_MARKER)).toBe(17_932)
  }
})

test('a timed prompt fails rather than lose a cut', () => {
  for (const promptShape of ['freeform', 'structured']) {
    // The one range at the very start would survive the cut, yet its presence alone is enough to
    // refuse.
    expect(() => compose({ prompt: `[0-3s] ${LONG}`, promptShape })).toThrow('[VIDEO_PROMPT_TIMELINE_TOO_LONG] Split the generation unit')
  }
})

const gates = [
  { name: 'a chosen speech mode', context: { speechMode: 'dialogue', dialogueOrNarration: '“走”' }, gate: /口型：只有/u },
  { name: 'an inferred speech mode', context: { dialogueOrNarration: '“走”' }, gate: undefined },
  { name: 'characters', context: { expectedCharacterNames: ['@林', ' ', '林', '吴'] }, gate: /人物存在：@林、@吴 必须/u },
] as const
for (const { name, context, gate } of gates) {
  test(`${gate ? 'judges' : 'does not judge'} a take by ${name}`, () => {
    const line = lineOf(compose({ prompt: '雨夜里有人', context: { ...context } as VideoPromptContext }), '成片质量门禁')
    if (gate) expect(line).toMatch(gate)
    else expect(line).toBeUndefined()
  })
}
