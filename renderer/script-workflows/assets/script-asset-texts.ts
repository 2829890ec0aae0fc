/*
 * Holds interface texts for script assets in English, Chinese and Japanese, where `{count}` marks
 * the place of a number.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * `satisfies` checks the tree against `TextTree` but keeps its exact keys in the type, which an
 * annotation would widen.
 */
export const scriptAssetTexts = {
  canvas: {
    scriptAssets: {
      unclearPictures: {
        en: 'The provider may have charged for these pictures. Check there, then open each asset to generate it again.',
        zh: '供应商可能已对这些图片扣费。请先到供应商处核对，再逐个打开资产重新生成。',
        ja: 'これらの画像はプロバイダーで課金された可能性があります。そちらで確認してから、アセットを1つずつ開いて再生成してください。',
      },
    },
    groups: {
      scriptAssets: {
        character: { en: 'Characters · {count}', zh: '角色 · {count}', ja: 'キャラクター · {count}' },
        scene: { en: 'Scenes · {count}', zh: '场景 · {count}', ja: 'シーン · {count}' },
        prop: { en: 'Props · {count}', zh: '道具 · {count}', ja: '小道具 · {count}' },
      },
    },
  },
} satisfies TextTree
