/*
 * Holds the English, Chinese and Japanese wording for the progress of a generation, the status of
 * an image, and the cancelling of a run. It is plain data without logic: other code reaches a text
 * by its dotted path, such as canvas.nodeCards.imageStatus.queued. Some paths are put together at
 * run time from a stage name, which is why the keys under imageStatus include names with
 * underscores such as waiting_for_capacity. Renaming one of those keys therefore means changing
 * the stage list that image-status.ts checks against as well.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Words in braces are places to be filled in, so their names must be the same in each language and
 * match what the caller passes. The progress summary nests one text in another: with a status of
 * 'Generating image' and an elapsed text made from 2 minutes, it reads 'Generating image · 2 min
 * so far'. The confirm texts keep two cases apart, a run the provider doesn't have yet, which
 * costs nothing, and one it may be working on, which isn't refunded. The tests look for some of
 * the English wording, such as 'Cancel generation' and 'nothing is refunded'. The satisfies check
 * keeps the exact keys in the type.
 */
export const progressTexts = {
  canvas: {
    nodeCards: {
      generationProgress: {
        summary: { en: '{status} · {elapsed}', zh: '{status} · {elapsed}', ja: '{status} · {elapsed}' },
        summaryWithoutElapsed: { en: '{status}…', zh: '{status}…', ja: '{status}…' },
        timeUnavailable: { en: 'under way', zh: '进行中', ja: '進行中' },
        elapsedLessThanMinute: { en: 'just started', zh: '刚刚开始', ja: '開始直後' },
        elapsedMinutes: { en: '{minutes} min so far', zh: '已用 {minutes} 分钟', ja: '{minutes} 分経過' },
        status: {
          queued: { en: 'Queued', zh: '排队中', ja: '待機中' },
          waitingForCapacity: { en: 'Waiting for a free slot', zh: '等待空闲资源', ja: '空きを待っています' },
          preparing: { en: 'Preparing references', zh: '正在准备参考素材', ja: '参照素材を準備中' },
          submitting: { en: 'Submitting', zh: '正在提交', ja: '送信中' },
          generatingImage: { en: 'Generating image', zh: '正在生成图片', ja: '画像を生成中' },
          generatingVideo: { en: 'Generating video', zh: '正在生成视频', ja: '動画を生成中' },
          enhancingVideo: { en: 'Enhancing video', zh: '正在增强视频', ja: '動画を高画質化中' },
          downloading: { en: 'Downloading', zh: '正在下载', ja: 'ダウンロード中' },
          storing: { en: 'Saving', zh: '正在保存', ja: '保存中' },
          waitingForService: { en: 'Waiting for the service', zh: '等待服务响应', ja: 'サービスの応答待ち' },
        },
      },
      imageStatus: {
        queued: { en: 'The image is queued.', zh: '图片正在排队。', ja: '画像は待機中です。' },
        generating: { en: 'The image is being generated.', zh: '正在生成图片。', ja: '画像を生成しています。' },
        uploading_references: {
          en: 'The references are being uploaded.',
          zh: '正在上传参考图。',
          ja: '参照画像をアップロードしています。',
        },
        submitting: { en: 'The request is being submitted.', zh: '正在提交请求。', ja: 'リクエストを送信しています。' },
        submitted: { en: 'The request has been submitted.', zh: '请求已提交。', ja: 'リクエストを送信しました。' },
        polling: { en: 'The image is being generated.', zh: '正在生成图片。', ja: '画像を生成しています。' },
        waiting_for_capacity: { en: 'Waiting for a free slot.', zh: '正在等待空闲资源。', ja: '空きを待っています。' },
        waiting_for_service: { en: 'Waiting for the service.', zh: '正在等待服务响应。', ja: 'サービスの応答を待っています。' },
        downloading: { en: 'The image is being downloaded.', zh: '正在下载图片。', ja: '画像をダウンロードしています。' },
        storing: { en: 'The image is being saved.', zh: '正在保存图片。', ja: '画像を保存しています。' },
        assetSaving: { en: 'The image is being saved to its World.', zh: '正在将图片保存到世界。', ja: '画像をワールドに保存しています。' },
        assetSavePending: {
          en: 'The image is here, but not yet in its World. Saving it again costs nothing.',
          zh: '图片已生成，但尚未保存到世界。重试保存不会再次扣费。',
          ja: '画像は生成済みですが、ワールドには未保存です。保存し直しても費用はかかりません。',
        },
      },
    },
    generationTasks: {
      cancelFailed: { en: 'The generation could not be stopped', zh: '无法停止生成', ja: '生成を停止できませんでした' },
      canceledBeforeSubmission: { en: 'Cancelled before it began', zh: '已在提交前取消', ja: '開始前にキャンセルしました' },
      creditsRefunded: {
        en: 'Cancelled. Credits returned: {credits}',
        zh: '已取消，退还 {credits} 积分',
        ja: 'キャンセルし、{credits}クレジットを返却しました',
      },
      stopWaitingNotice: {
        en: 'Stopped waiting. The provider may still finish it and charge for it.',
        zh: '已停止等待。供应商仍可能完成生成并计费。',
        ja: '待機をやめました。プロバイダー側では生成が続き、料金がかかる場合があります。',
      },
      canceling: { en: 'Cancelling…', zh: '正在取消…', ja: 'キャンセル中…' },
      cancelAll: { en: 'Cancel all', zh: '全部取消', ja: 'すべてキャンセル' },
      cancelBeforeSubmission: { en: 'Cancel generation', zh: '取消生成', ja: '生成をキャンセル' },
      cancelBeforeSubmissionHint: {
        en: "The provider doesn't have it yet, so cancelling costs nothing.",
        zh: '尚未提交给供应商，取消不会产生费用。',
        ja: 'まだプロバイダーに送信されていないため、キャンセルしても費用はかかりません。',
      },
      stopQueued: { en: 'Leave the queue', zh: '取消排队', ja: '待機をやめる' },
      stopWaiting: { en: 'Stop waiting', zh: '停止等待', ja: '待つのをやめる' },
      confirm: {
        batchTitle: { en: 'Cancel all generations?', zh: '取消全部生成任务？', ja: 'すべての生成をキャンセルしますか？' },
        batch: {
          en: "Those that haven't been submitted cost nothing. Those already with the provider may still be charged.",
          zh: '尚未提交的任务不会产生费用；已提交给供应商的任务仍可能扣费。',
          ja: '未送信のものに費用はかかりません。プロバイダーに送信済みのものは課金される場合があります。',
        },
        cancelTitle: { en: 'Cancel this generation?', zh: '取消这次生成？', ja: 'この生成をキャンセルしますか？' },
        refundCredits: {
          en: "The provider doesn't have it yet. You get {credits} credits back.",
          zh: '任务尚未提交给供应商，将退还 {credits} 积分。',
          ja: 'まだプロバイダーに送信されていません。{credits} クレジットが返還されます。',
        },
        refundSafe: {
          en: "The provider doesn't have it yet, so nothing is charged.",
          zh: '任务尚未提交给供应商，不会产生费用。',
          ja: 'まだプロバイダーに送信されていないため、費用はかかりません。',
        },
        cancelAction: { en: 'Cancel generation', zh: '取消生成', ja: '生成をキャンセル' },
        stopTitle: { en: 'Stop waiting?', zh: '停止等待？', ja: '待つのをやめますか？' },
        stopWaiting: {
          en: 'The provider may already be working on it, and nothing is refunded. A picture or clip that it still finishes comes by itself, to its place or to the history, so don’t order it again.',
          zh: '供应商可能已开始生成，费用不会退还。若图片或视频仍然完成，会自动出现在原处或历史记录中，请勿重复生成。',
          ja: 'プロバイダーはすでに生成を始めている可能性があり、費用は返還されません。画像や動画が完成すれば、元の場所か履歴に自動で届くので、生成し直す必要はありません。',
        },
        stopWaitingForScript: {
          en: 'The provider may already be writing it, and nothing is refunded. A storyboard that it still finishes is kept: choose “Write script” again for the same story with the same settings, and you get it without paying for it again.',
          zh: '供应商可能已开始撰写，费用不会退还。若分镜仍然完成，会保留下来：以同样的故事和设置再次点击“生成分镜”，即可直接获得，不会重复收费。',
          ja: 'プロバイダーはすでに書き始めている可能性があり、費用は返還されません。絵コンテが完成すれば保存されます。同じ物語と設定でもう一度「絵コンテを生成」を選ぶと、再び支払わずに受け取れます。',
        },
        stopAction: { en: 'Stop waiting', zh: '停止等待', ja: '待つのをやめる' },
      },
    },
  },
} satisfies TextTree
