import type { TextTree } from '../../foundation/texts/text-tree'

export const scriptAssetTexts = {
  canvas: {
    groups: {
      scriptAssets: {
        character: { en: 'Characters · {count}', zh: '角色 · {count}', ja: 'キャラクター · {count}' },
        scene: { en: 'Scenes · {count}', zh: '场景 · {count}', ja: 'シーン · {count}' },
        prop: { en: 'Props · {count}', zh: '道具 · {count}', ja: '小道具 · {count}' },
      },
    },
  },
} satisfies TextTree
