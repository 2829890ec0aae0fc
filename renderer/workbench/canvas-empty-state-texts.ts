/*
 * Holds the words of the empty canvas, which CanvasEmptyState reads under canvas.emptyState;
 * renaming a key here means changing it there.
 */
import type { TextTree } from '../foundation/texts/text-tree'

export const canvasEmptyStateTexts = {
  hint: {
    en: 'Drop a story, pictures or clips on the canvas, right-click to add a node, or start here',
    zh: '把故事、图片或视频拖到画布上，右键点击添加节点，或从这里开始',
    ja: 'ストーリー・画像・動画をドロップ、右クリックでノードを追加、またはここから開始',
  },
  storyScript: { en: 'Start with a story and a storyboard', zh: '从故事和分镜开始', ja: 'ストーリーと絵コンテから始める' },
} satisfies TextTree
