import { expect, test } from 'vitest'
import { resolveWorldStyleProfile } from '../production/styles/world-style-resolution'
import { composeCloudVideoPromptSections, composeProviderVideoPrompt } from './video/provider-video-prompt'
import { createSampleReferences, createSampleVideoScript } from './video/sample-video-shots'
import { composeVisibleGeneratedScriptShotPromptFromFields, getGeneratedScriptShotVisiblePrompt } from './writing/script-shot-prompt'
import { composeVideoGenerationPromptDetailed } from './video/video-prompt'
import {
  buildVideoPromptOptimizationRequest,
  VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT,
} from '../scripts/prompt-sources/video-prompt-optimization'
import { composeCompactVideoReferenceBindings } from './video/video-reference-bindings'

/**
 * Whole prompts as generators receive them. When their wording changes on purpose, `npx vitest -u` writes them anew.
 */

const { stylePrompt, negativePrompt: styleNegativePrompt } = resolveWorldStyleProfile({}).profile!
const WORLD_STYLE = { stylePrompt, styleNegativePrompt }

for (const language of ['zh', 'en'] as const) {
  const script = createSampleVideoScript(language)
  const [dialogue, landscape, continued] = script.shots
  if (!dialogue || !landscape || !continued) throw new Error('The sample script has three shots.')
  const references = createSampleReferences(language)
  const expectFile = (text: string, name: string) => expect(`${text}\n`).toMatchFileSnapshot(`composed/${name}.${language}.txt`)

  test(`an approved dialogue with a voice, ${language}`, async () => {
    const { prompt } = composeVideoGenerationPromptDetailed({
      prompt: getGeneratedScriptShotVisiblePrompt(dialogue),
      context: WORLD_STYLE,
      promptShape: 'freeform',
    })
    const cast = references.filter(({ worldEntityId }) => worldEntityId)
    await expectFile(composeProviderVideoPrompt({ prompt, references: cast, markerStyle: 'spaced' }), 'dialogue')
  })

  test(`a silent landscape from an idea and its context, ${language}`, async () => {
    const { prompt } = composeVideoGenerationPromptDetailed({
      prompt: landscape.visualDescription,
      context: {
        ...WORLD_STYLE,
        storyTitle: script.title,
        shotSize: landscape.shotSize,
        cameraMotion: landscape.cameraMotion,
        lightingMood: landscape.lightingMood,
        soundEffect: landscape.soundEffect,
      },
      durationSeconds: 7.5,
      aspectRatio: '21:9',
    })
    await expectFile(composeProviderVideoPrompt({ prompt, references: [] }), 'landscape')
  })

  test(`a shot that continues the one before, ${language}`, async () => {
    const { prompt } = composeVideoGenerationPromptDetailed({
      prompt: composeVisibleGeneratedScriptShotPromptFromFields(continued, script),
      context: { expectedCharacterNames: [language === 'zh' ? '苏晚' : 'Mara'], shotSize: continued.shotSize },
      generationContract: continued.generationContract,
      durationSeconds: continued.durationSeconds,
    })
    await expectFile(composeProviderVideoPrompt({ prompt, references: references.slice(0, 1) }), 'continued')
  })

  test(`a prompt with every kind of reference, ${language}`, async () => {
    const prompt =
      language === 'zh' ? '@苏晚在@海边老宅拆开@旧信。苏晚：“他还活着。”' : '@Mara opens @the letter in @Tide House. Mara: "He is alive."'
    const full = composeProviderVideoPrompt({ prompt, references })
    const sections = composeCloudVideoPromptSections({ prompt, references, durationSeconds: 5 })
    await expectFile(full, 'references')
    await expectFile(composeCompactVideoReferenceBindings(references, language), 'references-compact')
    await expectFile(sections.map(({ id, text }) => `# ${id}\n${text}`).join('\n\n'), 'references-cloud')
  })

  test(`the request to rewrite a dialogue, ${language}`, async () => {
    const request = buildVideoPromptOptimizationRequest({
      prompt: composeVisibleGeneratedScriptShotPromptFromFields(dialogue),
      locale: language,
      sourceScript: script,
      sourceScriptShotId: dialogue.id,
      durationSeconds: dialogue.durationSeconds,
    })
    const lines = request.split('\n')
    const payload = JSON.stringify(JSON.parse(lines.pop() ?? ''), null, 1)
    await expectFile([VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT, '', ...lines, payload].join('\n'), 'optimization')
  })
}
