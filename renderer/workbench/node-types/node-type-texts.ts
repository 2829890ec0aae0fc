import { FILM_NODE_TITLES } from '#schema/canvas/script-videos/film-nodes'
import type { TextTree } from '../../foundation/texts/text-tree'

/** What the types of nodes are called. */
export const nodeTypeTexts = {
  audio: { title: { en: 'Audio', zh: '音频', ja: '音声' } },
  composition: { title: FILM_NODE_TITLES.composition },
  directorStage: { title: { en: 'Director stage', zh: '导演台', ja: 'ディレクターステージ' } },
  imageGeneration: { title: { en: 'Image', zh: '图片', ja: '画像' } },
  script: { title: { en: 'Production', zh: '制片', ja: 'プロダクション' } },
  storyboardGuideBoard: { title: { en: 'Storyboard guide', zh: '分镜导板', ja: '絵コンテガイド' } },
  textEditor: { title: { en: 'Text', zh: '文本', ja: 'テキスト' } },
  videoGeneration: { title: { en: 'Video', zh: '视频', ja: '動画' } },
  worldAsset: {
    characterTitle: { en: 'Character', zh: '角色', ja: 'キャラクター' },
    propTitle: { en: 'Prop', zh: '道具', ja: '小道具' },
    sceneTitle: { en: 'Scene', zh: '场景', ja: 'シーン' },
    title: { en: 'World asset', zh: '世界资产', ja: 'ワールドアセット' },
  },
} satisfies TextTree
