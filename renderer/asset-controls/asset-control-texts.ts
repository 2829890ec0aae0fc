/*
 * Holds the wording of the controls for choosing assets, in English, Chinese and Japanese:
 * mentions in a prompt, styles and their presets, the media history and the images of one run. It
 * is plain data without logic, sorted into the branches canvas, worlds and imageBatch. The nesting
 * is part of the contract, because a text is found by its path; moving a key to another branch
 * changes that path even if the words stay the same.
 */
import type { TextTree } from '../foundation/texts/text-tree'

/**
 * Each entry carries all three languages, and a new one needs them, too. The slot {index} stands
 * inside the sentence because its place differs: for 2, English reads 'Image 2', while Chinese
 * puts the number between two characters. Entries that look alike are kept apart, since they may
 * match in one language only: the current entry of the media history and currentUsing share their
 * Japanese text but differ in English and Chinese. The keys live_action and premium_animation are
 * written with underscores, unlike their neighbours, and have to be asked for in just that
 * spelling. With satisfies the tree is checked without losing its exact keys.
 */
export const assetControlTexts = {
  canvas: {
    scriptDialog: {
      mentions: {
        label: { en: 'Mention an asset', zh: '引用资产', ja: 'アセットをメンション' },
        empty: { en: 'Nothing matches', zh: '没有匹配的资产', ja: '一致するアセットがありません' },
        remove: { en: 'Remove mention', zh: '移除引用', ja: 'メンションを削除' },
        tabsLabel: { en: 'Kind', zh: '类别', ja: '種類' },
        tabs: {
          all: { en: 'All', zh: '全部', ja: 'すべて' },
          script: { en: 'Storyboard', zh: '分镜', ja: '絵コンテ' },
          world: { en: 'World', zh: '世界', ja: 'ワールド' },
          image: { en: 'Images', zh: '图片', ja: '画像' },
          video: { en: 'Videos', zh: '视频', ja: '動画' },
          audio: { en: 'Audio', zh: '音频', ja: '音声' },
          style: { en: 'Styles', zh: '风格', ja: 'スタイル' },
        },
        viewsLabel: { en: 'View', zh: '视图', ja: '表示' },
        views: {
          list: { en: 'List', zh: '列表', ja: 'リスト' },
          grid: { en: 'Grid', zh: '网格', ja: 'グリッド' },
        },
      },
    },
    references: {
      unresolvedMentionTitle: { en: 'No asset has this name.', zh: '没有这个名称的资产。', ja: 'この名前のアセットはありません。' },
    },
    mediaHistory: {
      current: { en: 'Current', zh: '当前', ja: '使用中' },
    },
    prompt: {
      disabled: {
        generating: { en: "This can't be changed while generating.", zh: '生成过程中无法修改。', ja: '生成中は変更できません。' },
      },
      style: {
        label: { en: 'Style', zh: '风格', ja: 'スタイル' },
        dialogTitle: { en: 'Style', zh: '风格', ja: 'スタイル' },
        customOverride: { en: 'Custom style', zh: '自定义风格', ja: 'カスタムスタイル' },
        noPreset: { en: 'No style', zh: '不使用风格', ja: 'スタイルなし' },
        noPresetHint: { en: 'Only the prompt decides the look.', zh: '画面仅由提示词决定。', ja: 'プロンプトだけで見た目を決めます。' },
        inheritedSummary: {
          en: "Follows the World's default style.",
          zh: '跟随世界的默认风格。',
          ja: 'ワールドの既定スタイルに従います。',
        },
        nodeOverrideSummary: { en: 'Has a style of its own.', zh: '使用单独指定的风格。', ja: '個別のスタイルを使います。' },
        createCustomRequiresWorld: {
          en: 'Custom styles are made in a World.',
          zh: '自定义风格需在世界中创建。',
          ja: 'カスタムスタイルはワールドで作成します。',
        },
        mentionHint: {
          en: 'You can also name a style in the prompt with @.',
          zh: '也可以在提示词中用 @ 指定风格。',
          ja: 'プロンプトで @ を使ってスタイルを指定することもできます。',
        },
        expand: { en: 'Expand', zh: '展开', ja: '広げる' },
        collapse: { en: 'Collapse', zh: '收起', ja: '元に戻す' },
      },
    },
  },
  worlds: {
    styles: {
      tabs: {
        label: { en: 'Style categories', zh: '风格分类', ja: 'スタイルの分類' },
        mine: { en: 'My styles', zh: '我的风格', ja: 'マイスタイル' },
      },
      presetCategory: {
        all: { en: 'All presets', zh: '全部预设', ja: 'すべてのプリセット' },
        live_action: { en: 'Live action', zh: '真人实拍', ja: '実写' },
        premium_animation: { en: 'Animation', zh: '精品动画', ja: 'アニメーション' },
        art: { en: 'Art', zh: '艺术', ja: 'アート' },
      },
      searchPlaceholder: { en: 'Search presets', zh: '搜索预设', ja: 'プリセットを検索' },
      searchMyStylesPlaceholder: { en: 'Search my styles', zh: '搜索我的风格', ja: 'マイスタイルを検索' },
      createCustom: { en: 'New style', zh: '新建风格', ja: '新しいスタイル' },
      currentUsing: { en: 'In use', zh: '使用中', ja: '使用中' },
      legacyProfile: { en: 'Default style', zh: '默认风格', ja: '既定のスタイル' },
      emptyMyStyles: { en: 'No styles of your own yet', zh: '还没有自己的风格', ja: 'マイスタイルはまだありません' },
      emptyMyStylesHint: {
        en: 'Choose a preset from the other tabs.',
        zh: '可以从其他标签页中选择预设。',
        ja: 'ほかのタブからプリセットを選べます。',
      },
      noResults: { en: 'No style found', zh: '没有找到风格', ja: 'スタイルが見つかりません' },
      noResultsHint: {
        en: 'Try another word or another tab.',
        zh: '换个关键词或标签页试试。',
        ja: '別のキーワードやタブをお試しください。',
      },
    },
  },
  imageBatch: {
    candidates: { en: 'Images of this run', zh: '本次生成的图片', ja: '今回生成した画像' },
    hint: {
      en: 'Choose the image that this asset shows.',
      zh: '选择一张作为该资产的图片。',
      ja: 'このアセットに使う画像を選んでください。',
    },
    candidate: { en: 'Image {index}', zh: '第 {index} 张', ja: '画像 {index}' },
  },
} satisfies TextTree
