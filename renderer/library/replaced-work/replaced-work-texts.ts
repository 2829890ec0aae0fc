/*
 * Holds the wording, in three languages, of the notices about replaced work and of the names that
 * such work has in the recycle bin. A notice is put together in steps: `name` quotes a title,
 * `names` adds one more to the list, `more` shortens a long list, and the outcome fills `{names}`
 * in a text of `by`. Placeholders in braces are filled in by name, so a translation has to spell
 * them as the English text does.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Texts are looked up by their path, such as `replacedWork.by.device`, so a renamed key has to be
 * changed where it is used, too.
 */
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
    en: 'The other version can be brought back.',
    zh: '可以恢复另一个版本。',
    ja: 'もう一方の内容に戻せます。',
  },
  /** Names in quotation marks need nothing between them in Chinese and Japanese. */
  names: { en: '{names}, {name}', zh: '{names}{name}', ja: '{names}{name}' },
  name: { en: '“{name}”', zh: '“{name}”', ja: '「{name}」' },
  clipPrompt: { en: '{title}, prompt of clip {clip}', zh: '{title} 片段 {clip} 的提示词', ja: '{title}のクリップ {clip} のプロンプト' },
  /** In the recycle bin. */
  clip: { en: '{title}, clip {clip}', zh: '{title} 片段 {clip}', ja: '{title}のクリップ {clip}' },
  ownPrompt: { en: '{title}, own prompt', zh: '{title} 的自有提示词', ja: '{title}の独自のプロンプト' },
  earlier: { en: '{title} (earlier version)', zh: '{title}（旧版本）', ja: '{title}（以前のバージョン）' },
  notKept: {
    en: "What was here couldn't be put in the recycle bin. Undo brings it back until the studio is closed.",
    zh: '原有内容未能存入回收站。关闭应用前可通过撤销恢复。',
    ja: '元の内容をごみ箱に保存できませんでした。アプリを閉じるまでは「元に戻す」で戻せます。',
  },
  more: { en: '{names} and {count} more', zh: '{names}等 {count} 项', ja: '{names}ほか{count}件' },
  bringBack: { en: 'Bring back', zh: '恢复', ja: '復元' },
  changedSince: {
    en: 'It was changed again since. Undo leads back to your version.',
    zh: '内容之后又有修改，可通过撤销逐步恢复。',
    ja: 'その後も変更されています。「元に戻す」で以前の内容に戻れます。',
  },
  failed: {
    en: 'It could not be brought back',
    zh: '恢复失败',
    ja: '復元できませんでした',
  },
} satisfies TextTree
