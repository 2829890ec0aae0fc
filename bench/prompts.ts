// Composes and checks the video prompts of a script of 300 shots, against joining the same texts and looking for them.
// Run with `npm run bench prompts`.
import { composeProviderVideoPrompt } from '../packages/schema/prompts/video/provider-video-prompt'
import { createSampleReferences, createSampleVideoScript } from '../packages/schema/prompts/video/sample-video-shots'
import { composeVisibleGeneratedScriptShotPromptFromFields } from '../packages/schema/prompts/writing/script-shot-prompt'
import { composeVideoGenerationPromptDetailed } from '../packages/schema/prompts/video/video-prompt'
import { validateVideoPromptTimeline } from '../packages/schema/prompts/timeline/video-prompt-timeline'
import type { GeneratedScript, GeneratedScriptShot } from '../packages/schema/production/generated-script'

const SHOTS = 300
const ROUNDS = 60
const WORLD_STYLE = { stylePrompt: '真人实拍电影质感，柔和自然光，细腻胶片颗粒', styleNegativePrompt: '塑料皮肤，过度锐化' }

/**
 * The script and the references must stand before the texts, since composePrompt reads both as
 * soon as it is called.
 */
const script = createScript()
const references = createSampleReferences('zh')
/**
 * Splits behind each punctuation mark or line break, which stays at the end of its piece: "甲，乙。"
 * becomes "甲，" and "乙。". Joining the pieces therefore gives exactly the same prompt again.
 */
const texts = script.shots.map((shot) => composePrompt(shot).split(/(?<=[，。；：\n])/u))

const times = { ours: [] as number[], plain: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  times.ours.push(timeOf(composeAndCheck))
  times.plain.push(timeOf(joinAndFind))
}
const [oursMs, plainMs] = [median(times.ours), median(times.plain)]
/**
 * From milliseconds for the whole script to microseconds for one shot: 6 ms / 300 shots is 20 µs.
 */
const perShot = (ms: number) => `${((ms / SHOTS) * 1000).toFixed(0)} µs a shot`
console.log(`compose and check ${SHOTS} prompts: ${perShot(oursMs)}, joining ${perShot(plainMs)}: ${(oursMs / plainMs).toFixed(1)}`)

/**
 * Builds the prompt in three steps, each on the result of the one before: the visible text from
 * the shot's fields, then the style of the world, then the references.
 */
function composePrompt(shot: GeneratedScriptShot): string {
  const visible = composeVisibleGeneratedScriptShotPromptFromFields(shot, script)
  const { prompt } = composeVideoGenerationPromptDetailed({ prompt: visible, context: WORLD_STYLE, promptShape: 'freeform' })
  return composeProviderVideoPrompt({ prompt, references })
}

function composeAndCheck(): number {
  // Adds up the issues of all shots. The prompts are composed anew in each round, so both
  // composing and checking are timed.
  return script.shots.reduce((issues, shot) => issues + validateVideoPromptTimeline(composePrompt(shot), shot).length, 0)
}

function joinAndFind(): number {
  return texts.reduce((found, pieces) => {
    const prompt = pieces.join('')
    // Every piece is part of the joined prompt, so this counts all pieces, and each search ends
    // with a hit.
    return found + pieces.filter((piece) => prompt.includes(piece)).length
  }, 0)
}

function timeOf(work: () => number): number {
  globalThis.gc?.()
  const start = performance.now()
  // Work that returns 0 stops the bench. For composeAndCheck this means that the 300 shots must
  // raise at least one issue between them.
  if (work() === 0) throw new Error('Nothing was checked.')
  return performance.now() - start
}

function median(values: number[]): number {
  // Sorts in place. Of 60 values it takes the one at index 30, the upper of the two in the middle.
  return values.sort((a, b) => a - b)[values.length >> 1] ?? 0
}

/** Dialogues of several cuts, landscapes and continued shots in turn. */
function createScript(): GeneratedScript {
  const sample = createSampleVideoScript('zh')
  const shots = Array.from({ length: SHOTS }, (_, position) => {
    const shot = sample.shots[position % sample.shots.length] as GeneratedScriptShot
    return { ...shot, id: `shot-${position}`, index: position + 1 }
  })
  // The shots repeat the sample's under new ids and numbers, so the links of the sample are left
  // out.
  return { ...sample, shots, shotLinks: undefined }
}
