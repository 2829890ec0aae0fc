import type { TextTree } from '../foundation/texts/text-tree'

export const canvasEmptyStateTexts = {
  hint: {
    en: 'Right-click the canvas to add a node, or start here',
    zh: '右键点击画布添加节点，或从这里开始',
    ja: 'キャンバスを右クリックしてノードを追加、またはここから開始',
  },
  storyScript: { en: 'Start with a story and a script', zh: '从故事和剧本开始', ja: 'ストーリーと脚本から始める' },
} satisfies TextTree
