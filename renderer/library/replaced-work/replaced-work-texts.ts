import type { TextTree } from '../../foundation/texts/text-tree'

export const replacedWorkTexts = {
  by: {
    device: {
      en: 'Changed on another computer: {names}',
      zh: '另一台电脑修改了{names}',
      ja: '別のコンピューターで{names}が変更されました',
    },
    folder: {
      en: 'Changed by a file in the workspace folder: {names}',
      zh: '工作区文件夹中的文件修改了{names}',
      ja: 'ワークスペースフォルダーのファイルで{names}が変更されました',
    },
    package: {
      en: 'Replaced by the imported package: {names}',
      zh: '导入的项目包替换了{names}',
      ja: '読み込んだパッケージで{names}が置き換えられました',
    },
  },
  hint: {
    en: 'Your version can be brought back.',
    zh: '可以恢复你的版本。',
    ja: '元の内容を復元できます。',
  },
  name: { en: '“{name}”', zh: '“{name}”', ja: '「{name}」' },
  more: { en: '{names} and {count} more', zh: '{names}等 {count} 项', ja: '{names}ほか{count}件' },
  bringBack: { en: 'Bring back', zh: '恢复', ja: '復元' },
  failed: {
    en: 'It could not be brought back',
    zh: '恢复失败',
    ja: '復元できませんでした',
  },
} satisfies TextTree
