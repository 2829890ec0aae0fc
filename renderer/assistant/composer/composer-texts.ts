/*
 * Supplies the wording of the composer and its connection panel in English, Chinese and Japanese.
 * Components look a text up by its path, such as assistantRuntime.send, and often choose the path
 * by state: the route decides between cloudHint, builtinHint and externalHint, and a lock brings
 * up fixedSettings. Texts with names in braces are templates, which the caller fills in after the
 * lookup.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The names in braces have to match what the callers pass, in all three languages: selection takes
 * count and titles, tokenRates takes input and output, longContextRates adds a threshold, and
 * tokenReceipt takes tokens and credits. With 1 and 2 as rates, the English line reads "Per
 * million tokens: 1 credits in, 2 out." Some English texts are also accessible names by which the
 * dock's browser test finds its controls, such as "Send" and "Connection and costs", so a new
 * wording has to be carried over there. The satisfies check tests the shape and still keeps the
 * exact keys in the type.
 */
export const assistantComposerTexts = {
  assistantRuntime: {
    placeholder: { en: 'Message to the assistant', zh: '给助手的消息', ja: 'アシスタントへのメッセージ' },
    send: { en: 'Send', zh: '发送', ja: '送信' },
    stop: { en: 'Stop', zh: '停止', ja: '停止' },
    enterHint: {
      en: 'Enter sends, Shift+Enter starts a new line',
      zh: 'Enter 发送，Shift+Enter 换行',
      ja: 'Enterで送信、Shift+Enterで改行',
    },
    selection: { en: '{count} selected: {titles}', zh: '已选 {count} 项：{titles}', ja: '{count}件を選択中：{titles}' },
    mode: { en: 'Mode', zh: '模式', ja: 'モード' },
    readShort: { en: 'Read only', zh: '只读', ja: '閲覧のみ' },
    createShort: { en: 'Create', zh: '创作', ja: '制作' },
    read: { en: 'Read only: look and advise', zh: '只读：查看并给出建议', ja: '閲覧のみ：確認して助言する' },
    create: { en: 'Create: change the project and generate', zh: '创作：修改项目并生成内容', ja: '制作：プロジェクトを変更して生成する' },
    fixedSettings: {
      en: 'Model and mode can be changed when this turn has ended.',
      zh: '本轮结束后才能更改模型和模式。',
      ja: 'モデルとモードは、このターンの終了後に変更できます。',
    },
    connectionInfo: { en: 'Connection and costs', zh: '连接与费用', ja: '接続と料金' },
    cloudHint: {
      en: 'Your messages, attachments and what the assistant reads of the project go to the cloud model, and are paid with credits.',
      zh: '你的消息、附件以及助手读取的项目内容会发送给云端模型，并以积分计费。',
      ja: 'メッセージ、添付ファイル、アシスタントが読んだプロジェクトの内容はクラウドモデルに送られ、クレジットで精算されます。',
    },
    builtinHint: {
      en: 'Your messages, attachments and what the assistant reads of the project go to your own text model. Its provider bills you.',
      zh: '你的消息、附件以及助手读取的项目内容会发送给你自己的文字模型，由其供应商计费。',
      ja: 'メッセージ、添付ファイル、アシスタントが読んだプロジェクトの内容は自分のテキストモデルに送られ、プロバイダーから請求されます。',
    },
    externalHint: {
      en: 'This agent runs on your computer with its own account and its own tools. Read only limits just the studio’s tools.',
      zh: '此智能体在本机运行，使用它自己的账号和工具。“只读”仅限制工作室的工具。',
      ja: 'このエージェントは独自のアカウントとツールで、このコンピューター上で動きます。「閲覧のみ」が制限するのはスタジオのツールだけです。',
    },
    localTools: {
      en: 'The studio’s tools run on this computer.',
      zh: '工作室的工具在本机运行。',
      ja: 'スタジオのツールはこのコンピューター上で動きます。',
    },
    tokenRates: {
      en: 'Per million tokens: {input} credits in, {output} out.',
      zh: '每百万 token：输入 {input} 积分，输出 {output} 积分。',
      ja: '100万トークンあたり：入力{input}、出力{output}クレジット。',
    },
    longContextRates: {
      en: 'Above {threshold} tokens: input × {input}, output × {output}.',
      zh: '超过 {threshold} token 时：输入 × {input}，输出 × {output}。',
      ja: '{threshold}トークン超：入力×{input}、出力×{output}。',
    },
    tokenReceipt: {
      en: 'This conversation: {tokens} tokens, {credits} credits.',
      zh: '本次对话：{tokens} token，{credits} 积分。',
      ja: 'この会話：{tokens}トークン、{credits}クレジット。',
    },
    productionScope: {
      en: 'Pictures and videos follow your generation settings and are paid for separately.',
      zh: '图片和视频按你的生成设置执行，另行计费。',
      ja: '画像と動画は生成設定に従い、別に精算されます。',
    },
    sessionHint: {
      en: 'Conversations are kept on this computer. Closing the panel doesn’t stop a turn.',
      zh: '对话保存在本机。关闭面板不会停止当前任务。',
      ja: '会話はこのコンピューターに保存されます。パネルを閉じても処理は止まりません。',
    },
    cloudPending: {
      en: 'The last request has not been billed yet.',
      zh: '上一次请求尚未结算。',
      ja: '直前のリクエストはまだ精算されていません。',
    },
    tokenBilling: {
      en: 'Paid with credits, by the tokens used.',
      zh: '按 token 用量以积分计费。',
      ja: '使用トークンに応じてクレジットで精算されます。',
    },
  },
} satisfies TextTree
