import type { TextTree } from '../foundation/texts/text-tree'

export const queueTexts = {
  canvas: {
    generationTasks: {
      cancelUnavailable: {
        en: 'It is already with the provider and can no longer be cancelled for free.',
        zh: '任务已提交给服务商，无法再免费取消。',
        ja: 'すでにプロバイダーへ送信されたため、無料ではキャンセルできません。',
      },
      batchStopped: {
        en: 'Cancelled before they began: {canceled}. Stopped waiting for: {stopped}.',
        zh: '已在提交前取消 {canceled} 个，已停止等待 {stopped} 个。',
        ja: '開始前にキャンセル: {canceled} 件、待機を中止: {stopped} 件。',
      },
    },
  },
} satisfies TextTree
