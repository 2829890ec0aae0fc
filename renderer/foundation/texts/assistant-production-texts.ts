import type { TextTree } from './text-tree'

/** The assistant's budget and what it does after it has submitted generations. */
export const assistantProductionTexts = {
  settingsShort: { en: 'Budget', zh: '预算', ja: '予算' },
  settings: { en: 'Budget and follow-up', zh: '制作预算与跟进', ja: '制作予算とフォローアップ' },
  scope: {
    en: 'For the next request only. Retries keep their first budget and scope.',
    zh: '仅用于下一次请求；重试沿用原预算与范围。',
    ja: '次のリクエストにだけ適用されます。再試行では元の予算と範囲を引き継ぎます。',
  },
  mediaGenerations: { en: 'Media generations', zh: '媒体生成次数', ja: 'メディアの生成回数' },
  concurrentGenerations: { en: 'Generations at once', zh: '同时生成任务', ja: '同時に生成する数' },
  minutes: { en: 'Minutes', zh: '执行分钟数', ja: '実行時間（分）' },
  textCalls: { en: 'Text model calls', zh: '文字调用次数', ja: 'テキスト呼び出し回数' },
  totalTokens: { en: 'Corvel token budget', zh: 'Corvel token 预算', ja: 'Corvelのトークン予算' },
  cloudCredits: { en: 'Limit on estimated cloud credits', zh: '云端积分预估上限', ja: 'クレジット見積もり上限' },
  unset: { en: 'No limit', zh: '不设置', ja: '上限なし' },
  followUp: { en: 'After generations are submitted', zh: '提交生成后的跟进', ja: '生成を依頼したあと' },
  none: { en: 'End with the reply', zh: '本次回复后结束', ja: '返信したら終了' },
  follow: { en: 'Wait for the results', zh: '等待产物回填', ja: '結果を待つ' },
  repair: { en: 'Repair chosen shots within limits', zh: '有限修复选定镜头', ja: '選んだショットを上限内で修正' },
  repairs: { en: 'Repair rounds at most', zh: '最多修复轮数', ja: '修正の最大回数' },
  knownUsage: {
    en: 'Tokens are reserved by estimate and corrected by known use. Your provider bills your own keys. Credit estimates use the listed prices; paid steps without a price stop.',
    zh: 'Token 按估算预留、按已知用量更新。BYOK 费用由供应商结算。积分预估沿用现有报价；无报价的付费动作会停止。',
    ja: 'トークンは見積もりで確保し、判明した使用量で更新します。自分のキーの料金はプロバイダーから請求されます。クレジットは現在の価格で見積もり、価格のない有料処理は停止します。',
  },
  externalUsage: {
    en: 'For outside assistants only calls to the studio count; their own tokens and costs are not visible. Media and time limits still apply.',
    zh: '外部助手只统计宿主调用；引擎内部 token 与费用不可见。媒体与时长限制仍生效。',
    ja: '外部アシスタントは、スタジオへの呼び出しだけを数えます。内部のトークンや費用は表示されません。メディアと時間の上限は適用されます。',
  },
  repairScope: {
    en: 'Repairs cover only chosen video shots that have clearly failed, in 3 rounds at most. Only the wording of prompts changes; dialogue, models and assets stay. Unclear results are checked first, and you still review the takes.',
    zh: '修复仅针对已明确失败的选定视频镜头，最多 3 轮，仅调整提示词表述并保留对白、模型与资产引用。结果不明时先核对，产物仍需审片。',
    ja: '修正の対象は、失敗が確定した選択中の動画ショットだけで、最大3回です。変えるのはプロンプトの表現だけで、セリフ、モデル、アセットはそのままです。結果が不明なときは先に確認し、仕上がりはご自身でチェックしてください。',
  },
  invalid: {
    en: 'Keep every limit within its range.',
    zh: '请在允许范围内填写预算。',
    ja: '予算は指定できる範囲で入力してください。',
  },
  exhausted: {
    en: 'The budget for this request is used up. Running tasks go on; a new request can have a new budget.',
    zh: '本次预算已用完。已有任务继续运行；新请求可另设预算。',
    ja: 'このリクエストの予算を使い切りました。実行中のタスクは続きます。新しいリクエストでは予算を設定し直せます。',
  },
  reached: { en: '{limit}: {amount} reached.', zh: '{limit}已达 {amount}。', ja: '{limit}が上限の{amount}に達しました。' },
  priceUnavailable: {
    en: 'This step has no reliable price, so it can’t count towards the credit limit. Change the plan, or send a new request without a credit limit.',
    zh: '此动作暂无可靠报价，无法计入本次积分上限。请调整制作方案或发起不设积分预估上限的新请求。',
    ja: 'この処理には確かな価格がなく、クレジットの上限に含められません。進め方を変えるか、クレジットの上限なしで新しく依頼してください。',
  },
  preflightFailed: {
    en: 'The check before generation failed. Look at the shots, models and assets.',
    zh: '生成预检未通过，请检查镜头、模型和已有资产。',
    ja: '生成前のチェックを通りませんでした。ショット、モデル、アセットを確認してください。',
  },
  unknown: {
    en: 'It is unclear whether the earlier step was accepted. Check the existing tasks first, so that nothing is generated twice.',
    zh: '原操作是否受理尚不明确，请先核对已有任务，避免重复生成。',
    ja: '前の処理が受け付けられたか不明です。二重に生成しないよう、先に既存のタスクを確認してください。',
  },
  declined: {
    en: 'You declined this step earlier. Trying again does not allow it.',
    zh: '此操作此前已被拒绝；重试不会重新授权。',
    ja: 'この処理は以前に拒否されています。再試行しても許可されません。',
  },
  usage: {
    en: 'Text {text}/{textLimit} · Media {media}/{mediaLimit}',
    zh: '文字 {text}/{textLimit} 次 · 媒体 {media}/{mediaLimit} 次',
    ja: 'テキスト {text}/{textLimit}回 · メディア {media}/{mediaLimit}回',
  },
  /** No expense, though it stands below the budget. */
  context: {
    en: 'Conversation length: about {tokens} tokens. The model can read {budget}.',
    zh: '对话长度：约 {tokens} token，模型最多可读 {budget}',
    ja: '会話の長さ：約{tokens}トークン（モデルが読めるのは{budget}まで）',
  },
  status: {
    working: { en: 'In production', zh: '制作中', ja: '制作中' },
    waiting: { en: 'Waiting for results', zh: '等待产物', ja: '結果待ち' },
    completed: { en: 'Results are in, ready for review', zh: '产物已回填，待审片', ja: '結果が届きました。確認してください' },
    needs_attention: { en: 'Round finished, please check', zh: '本轮结束，待核对', ja: '今回の処理が終了。確認してください' },
    stopped: { en: 'Stopped waiting', zh: '已停止等待', ja: '待機を停止しました' },
    budget_exhausted: { en: 'Budget used up', zh: '预算已用完', ja: '予算を使い切りました' },
  },
} satisfies TextTree
