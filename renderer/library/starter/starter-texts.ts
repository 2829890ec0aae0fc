import type { TextTree } from '../../foundation/texts/text-tree'

/** The sample project: its card in the library, and the guide that leads through it. */
export const starterTexts = {
  badge: { en: 'Sample', zh: '示例', ja: 'サンプル' },
  cardTitle: { en: 'Sample project', zh: '示例项目', ja: 'サンプルプロジェクト' },
  collapse: { en: 'Collapse', zh: '收起', ja: '折りたたむ' },
  cost: {
    en: 'Only generating costs something. Everything else is free to try.',
    zh: '只有生成会产生费用，其他操作都可以随意尝试。',
    ja: '料金がかかるのは生成だけです。ほかは自由に試せます。',
  },
  create: { en: 'Add to library', zh: '添加到库', ja: 'ライブラリに追加' },
  creating: { en: 'Adding…', zh: '正在添加…', ja: '追加中…' },
  description: { en: 'A scene to take apart', zh: '可供拆解学习的完整片段', ja: '完成した一場面' },
  edit: { en: 'Change the prompt', zh: '修改提示词', ja: 'プロンプトを変える' },
  edited: { en: 'You have changed it. Now generate it.', zh: '已修改，接下来生成看看。', ja: '変更しました。次は生成してみましょう。' },
  editHint: { en: 'Another weather, another mood', zh: '换个天气，换种气氛', ja: '天気や雰囲気を変えてみる' },
  error: { en: 'The sample project could not be added.', zh: '示例项目添加失败。', ja: 'サンプルプロジェクトを追加できませんでした。' },
  expand: { en: 'Show', zh: '展开', ja: '開く' },
  generate: { en: 'Generate the clip', zh: '生成片段', ja: 'クリップを生成する' },
  generated: { en: 'Your first clip is ready', zh: '你的第一个片段已完成', ja: '最初のクリップができました' },
  generateHint: { en: 'A few seconds of film, made by you', zh: '亲手制作几秒影片', ja: '数秒の映像を自分で作る' },
  guide: { en: 'First steps', zh: '入门指南', ja: 'はじめの一歩' },
  guideDescription: {
    en: 'Five steps from a finished clip to your own',
    zh: '五步，从成片到你自己的片段',
    ja: '完成したクリップから自分のクリップまで、5つのステップ',
  },
  mention: { en: 'See how they meet', zh: '查看引用方式', ja: '使われ方を見る' },
  mentionHint: {
    en: 'The prompt names characters and places with @',
    zh: '提示词用 @ 引用角色和地点',
    ja: 'プロンプトでは @ でキャラクターや場所を指定します',
  },
  next: {
    en: 'That’s it. Start a project of your own in the library.',
    zh: '完成！回到库中，开始你自己的项目吧。',
    ja: '完了です。ライブラリで自分のプロジェクトを始めましょう。',
  },
  title: { en: 'The Lamp at Moon Harbour', zh: '月港的灯', ja: '月の港のあかり' },
  watch: { en: 'Watch the example', zh: '观看示例', ja: '見本を見る' },
  watchHint: { en: 'A finished clip of this scene', zh: '这一场景的成片', ja: 'この場面の完成したクリップ' },
  world: { en: 'Visit the World', zh: '查看世界', ja: 'ワールドを見る' },
  worldHint: { en: 'Its characters, scenes and props', zh: '其中的角色、场景和道具', ja: 'キャラクター・シーン・小道具' },
} satisfies TextTree
