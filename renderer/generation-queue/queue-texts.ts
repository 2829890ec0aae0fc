import type { TextTree } from '../foundation/texts/text-tree'

export const queueTexts = {
  canvas: {
    generationTasks: {
      cancelUnavailable: {
        en: 'It is already with the provider and can no longer be cancelled for free.',
        zh: '任务已提交给供应商，无法再免费取消。',
        ja: 'すでにプロバイダーへ送信されたため、無料ではキャンセルできません。',
      },
      batchStopped: {
        en: 'Cancelled before they began: {canceled}. Stopped waiting for: {stopped}.',
        zh: '已在提交前取消 {canceled} 个，已停止等待 {stopped} 个。',
        ja: '開始前にキャンセル: {canceled} 件、待機を中止: {stopped} 件。',
      },
      canceledWithReference: {
        en: 'What was waiting for it is cancelled as well. Nothing was charged for that.',
        zh: '等待它的任务也已取消，未产生费用。',
        ja: 'それを待っていた生成もキャンセルしました。その分の料金はかかりません。',
      },
      waitForReturn: {
        en: 'Clips that still wait for their turn: {count}. They start once “{name}” is open again, unless the studio is closed before.',
        zh: '还有 {count} 个片段在排队。重新打开“{name}”后会自动开始，除非在此之前关闭程序。',
        ja: '待機中のクリップが {count} 本あります。「{name}」をもう一度開くと始まります。その前にアプリを閉じると始まりません。',
      },
    },
  },
  videoOperation: {
    frameConflict: {
      en: 'Editing or extending a video can’t be combined with a fixed first or last frame.',
      zh: '编辑或延长视频时不能同时使用首尾帧。',
      ja: '動画の編集・延長は、最初や最後のフレームの指定と併用できません。',
    },
  },
} satisfies TextTree
