import type { TextTree } from '../texts/text-tree'

/** Where a generation task failed, shown beside its error. */
export const failureStageTexts = {
  assetStorage: { en: 'Storing the result', zh: '保存结果', ja: '結果の保存' },
  providerGeneration: { en: 'Generating', zh: '供应商生成', ja: '生成' },
  referenceUpload: { en: 'Uploading references', zh: '上传参考内容', ja: '参照素材のアップロード' },
  resultDownload: { en: 'Downloading the result', zh: '下载结果', ja: '結果のダウンロード' },
  resultValidation: { en: 'Checking the result', zh: '校验结果', ja: '結果の確認' },
  taskPolling: { en: 'Following the task', zh: '查询进度', ja: '進行状況の確認' },
  taskSubmission: { en: 'Sending the task', zh: '提交任务', ja: 'タスクの送信' },
} satisfies TextTree

export const videoSoundErrorTexts = {
  audioAlwaysOn: {
    en: 'This model always makes sound.',
    zh: '该模型始终生成声音。',
    ja: 'このモデルは常に音声付きで生成します。',
  },
  audioUnsupported: {
    en: 'This model makes videos without sound.',
    zh: '该模型生成的视频没有声音。',
    ja: 'このモデルの動画には音声が付きません。',
  },
} satisfies TextTree

export const shotPromptErrorTexts = {
  promptSourceChanged: {
    en: 'The shot changed while its prompt was being written. Compose it again.',
    zh: '编写提示词期间镜头已更改，请重新编写。',
    ja: 'プロンプトの作成中にショットが変更されました。もう一度作成してください。',
  },
} satisfies TextTree

export const priceErrorTexts = {
  changed: {
    en: 'The price has changed and nothing was charged. Check the new price, then generate.',
    zh: '价格已变动，未扣积分。请确认新价格后再生成。',
    ja: '価格が変わりました。クレジットは消費していません。新しい価格を確認してから生成してください。',
  },
} satisfies TextTree
