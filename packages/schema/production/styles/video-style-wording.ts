import type { TextLanguage } from '../../text-language'
import { renderingContracts, renderingNegativePrompts } from './rendering-medium'
import { libraryWorldStylePresets, worldStylePresets } from './world-style-catalogue'

/**
 * Worlds keep a preset's texts in English and at length. A video prompt has its own language and little room, so there the
 * known texts are worded anew; what a user wrote stays as it is.
 */

type Wording = Readonly<Record<TextLanguage, string>>

const presets = [...worldStylePresets, ...libraryWorldStylePresets]

const styleWordings = new Map<string, Wording>([
  ...presets.map(({ stylePrompt, visualPrompt }) => [stylePrompt, { en: stylePrompt, zh: visualPrompt?.zh ?? stylePrompt }] as const),
  // Nodes remember the style of their last run, and that once had the camera's directions, too.
  ...presets.flatMap(({ cinematicPrompt }) => (cinematicPrompt ? [[cinematicPrompt, { en: '', zh: '' }] as const] : [])),
  [
    renderingContracts.live_action,
    {
      en: 'real actors in real places, anything fantastic only as a film effect among them',
      zh: '真人实景，奇幻元素只作融入实景的特效',
    },
  ],
  [
    renderingContracts.animation,
    {
      en: 'one animated medium throughout, never photographic',
      zh: '全片同一种动画媒介，不像照片',
    },
  ],
  [
    renderingContracts.art,
    {
      en: 'faces and places built from its own marks and materials, never a filtered photo',
      zh: '人与景都由该媒介的笔触和材料构成，不是照片加滤镜',
    },
  ],
])

const exclusionWordings = new Map<string, Wording>([
  ...presets.map(({ negativePrompt, negativePromptZh }) => [negativePrompt, { en: negativePrompt, zh: negativePromptZh }] as const),
  [
    renderingNegativePrompts.live_action,
    {
      en: 'anime, painting, comic, clay or game-render look, doll-like or AI-beautified faces, CG backdrops',
      zh: '动漫、绘画、漫画、黏土或游戏渲染感、娃娃脸或AI美颜脸、CG布景',
    },
  ],
  [
    renderingNegativePrompts.animation,
    { en: 'live-action footage, photoreal skin, faces of real actors', zh: '真人实拍画面、写实皮肤、真实演员的脸' },
  ],
  [
    renderingNegativePrompts.art,
    {
      en: 'live-action footage, photoreal skin, texture laid over a photo, generic 3D or game render',
      zh: '真人实拍画面、写实皮肤、照片叠加纹理、普通3D或游戏渲染',
    },
  ],
])

export const wordVideoStyle = (stylePrompt: string, language: TextLanguage) =>
  reword(stylePrompt, styleWordings, language, { zh: '；', en: '; ' })

export const wordVideoStyleExclusions = (negativePrompt: string, language: TextLanguage) =>
  reword(negativePrompt, exclusionWordings, language, { zh: '、', en: ', ' })

function reword(text: string, wordings: ReadonlyMap<string, Wording>, language: TextLanguage, marks: Wording): string {
  const parts: string[] = []
  let own = text
  for (const [known, wording] of wordings) {
    if (!own.includes(known)) continue
    own = own.replace(known, '')
    parts.push(wording[language])
  }
  if (parts.length === 0) return text
  return [own.replace(/^[\s,，]+|[\s,，]+$/gu, ''), ...parts].filter(Boolean).join(marks[language])
}
