/*
 * Holds the texts in English, Chinese and Japanese for asset cards, the selection bar and the
 * batch deletion dialog. Components reach them by dotted paths such as `worlds.batchDelete.title`,
 * and then fill the placeholders in braces with `interpolateMessage`. Nothing here runs; it is one
 * constant tree.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The dialog builds some paths from a key name, as in `worlds.batchDelete.${key}`, so a search for
 * the full path won't find those uses. A placeholder must keep its name in all three languages,
 * since the caller passes its values by name: `referenceWarning` needs `assetCount`,
 * `projectCount` and `referenceCount`. The English sentences in `batchDelete` put counts after a
 * colon, which reads right for 1 as for 5 without plural forms. The 10 seconds in `undoNotice` are
 * plain text, not a value passed in.
 */
export const assetCardTexts = {
  worlds: {
    characters: {
      title: { en: 'Characters', zh: '角色', ja: 'キャラクター' },
    },
    scenes: {
      title: { en: 'Scenes', zh: '场景', ja: 'シーン' },
    },
    props: {
      title: { en: 'Props', zh: '道具', ja: '小道具' },
    },
    actions: {
      addToCanvas: { en: 'Add to canvas', zh: '添加到画布', ja: 'キャンバスに追加' },
    },
    selection: {
      toggle: { en: 'Select', zh: '选择', ja: '選択' },
      batchRemoveFromScript: { en: 'Remove from storyboard', zh: '从分镜中移除', ja: '絵コンテから外す' },
      referenceSelected: { en: 'Add {count} to canvas', zh: '添加 {count} 项到画布', ja: '{count} 件をキャンバスに追加' },
    },
    voices: {
      preview: { en: 'Play sample', zh: '试听', ja: '試聴' },
      pause: { en: 'Stop sample', zh: '停止试听', ja: '試聴を停止' },
    },
    batchDelete: {
      title: { en: 'Delete the selection?', zh: '删除所选内容？', ja: '選択した項目を削除しますか？' },
      description: {
        en: 'Assets to be deleted from the World, with all their images: {count}.',
        zh: '将从世界中删除 {count} 项资产及其全部图片。',
        ja: '{count} 件のアセットを、すべての画像とともにワールドから削除します。',
      },
      scriptOnlyDescription: {
        en: 'Assets to be removed from the storyboard: {count}.',
        zh: '将从分镜中移除 {count} 项资产。',
        ja: '{count} 件のアセットを絵コンテから外します。',
      },
      draftDescription: { en: 'Drafts to be discarded: {count}.', zh: '将丢弃 {count} 项草稿。', ja: '{count} 件の下書きを破棄します。' },
      checkingReferences: {
        en: 'Checking which projects use them…',
        zh: '正在检查哪些项目用到了它们…',
        ja: '使用中のプロジェクトを確認しています…',
      },
      referenceCheckFailed: {
        en: "It couldn't be checked where they are used. Cancel and try again.",
        zh: '无法检查它们的使用情况，请取消后重试。',
        ja: '使用状況を確認できませんでした。キャンセルしてやり直してください。',
      },
      referenceWarning: {
        en: 'Still in use: {assetCount} of them. Projects: {projectCount}; references that lose their asset: {referenceCount}.',
        zh: '其中 {assetCount} 项仍被 {projectCount} 个项目使用，{referenceCount} 处引用将失效。',
        ja: '{assetCount} 件は {projectCount} 個のプロジェクトで使用中です。{referenceCount} か所の参照が無効になります。',
      },
      noReferences: { en: 'No project uses them.', zh: '没有项目用到它们。', ja: 'どのプロジェクトでも使われていません。' },
      scriptCandidateNotice: {
        en: 'Not in the World, and only removed from the storyboard: {count}.',
        zh: '另有 {count} 项尚未加入世界，仅从分镜中移除。',
        ja: 'ワールドにない {count} 件は、絵コンテから外すだけです。',
      },
      undoNotice: { en: 'You can undo this for 10 seconds.', zh: '删除后 10 秒内可以撤销。', ja: '削除後 10 秒間は元に戻せます。' },
      recycleBinNotice: {
        en: 'What the World held stays in the recycle bin.',
        zh: '世界中的资产会保留在回收站。',
        ja: 'ワールドのアセットはごみ箱に残ります。',
      },
      deleting: { en: 'Deleting…', zh: '正在删除…', ja: '削除しています…' },
    },
  },
} satisfies TextTree
