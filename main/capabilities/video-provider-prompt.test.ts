import { expect, test } from 'vitest'
import type { VideoGenerationRequest, VideoReference } from '#schema/generation/media-requests'
import { composeProviderVideoPrompt } from '#schema/prompts/video/provider-video-prompt'
import { withComposedPrompt, withLeadLine } from './video-provider-prompt'

const REFERENCES: VideoReference[] = [
  { blobHash: 'mara', mediaKind: 'image', referenceRole: 'character', referenceName: 'Mara', mentionText: '@Mara' },
  { blobHash: 'clip', mediaKind: 'video', referenceName: 'Clip', mentionText: '@Clip' },
]

function sentPrompt(request: Partial<VideoGenerationRequest>) {
  const prepared = withLeadLine(withComposedPrompt({ prompt: '@Mara turns as in @Clip.', referenceMedia: REFERENCES, ...request }))
  const isVideoOperation = prepared.videoOperation !== undefined
  return composeProviderVideoPrompt({ references: REFERENCES, ...prepared, isVideoOperation })
}

test('a reference video takes no picture its name in the prompt, unless the prompt was written for the provider', () => {
  const prompt = sentPrompt({})
  expect(prompt).toContain('@Image1=character "Mara"')
  expect(prompt).toMatch(/视频素材仅作为参考.*\n[^]*@Image1 turns as in @Video1\./)
  expect(sentPrompt({ providerPromptOverride: '@Mara waits' })).toMatch(/^视频素材仅作为参考.*\n@Mara waits$/)
})

test('the prompt of an edit names what is uploaded, and nothing else of it changes', () => {
  const videoOperation = { mode: 'edit', sourceBlobHash: 'clip', preserveOtherContent: false } as const
  const instruction = '编辑视频@视频1，按用户要求修改原视频。'
  expect(sentPrompt({ videoOperation })).toBe(`${instruction}\n@Image1 turns as in @Video1.`)
  expect(sentPrompt({ videoOperation, providerPromptOverride: '@Mara waits' })).toBe(`${instruction}\n@Mara waits`)
})
