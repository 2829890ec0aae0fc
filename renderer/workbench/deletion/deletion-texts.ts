/*
 * Holds the wording, in English, Chinese and Japanese, for deleting nodes, groups and productions,
 * and for an undo that took finished work away. It is plain data in one exported tree, which the
 * compiler checks against the shared text type. Two sentences that the three dialogs have in
 * common are kept once above the tree and placed into each dialog by reference. Where a text
 * contains "{count}", a number has to be filled in by whoever shows it, since nothing is formatted
 * here.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * One object serves the group, node and production dialogs, so a change of wording here shows in
 * all three.
 */
const worldContentRetained = {
  en: 'Nothing in your World is deleted.',
  zh: '世界中的内容不会被删除。',
  ja: 'ワールドの内容は削除されません。',
}
/**
 * Shared by the dialogs like the sentence above, whereas each has a descriptionBefore of its own,
 * because what leaves the canvas along with the deleted thing differs.
 */
const descriptionAfter = { en: 'You can undo this.', zh: '此操作可以撤销。', ja: 'あとで元に戻せます。' }

/**
 * Using "satisfies" instead of a type annotation keeps the exact keys in the type, so a misspelled
 * path fails to compile where it is read. A translation has to repeat "{count}" letter for letter:
 * with 3 filled in, the confirm button of a group reads "Delete 3", and a language without the
 * placeholder would lose the number.
 */
export const deletionTexts = {
  groupDeleteDialog: {
    confirm: { en: 'Delete {count}', zh: '删除 {count} 个', ja: '{count} 件を削除' },
    descriptionBefore: {
      en: 'The nodes leave the canvas together with their connections.',
      zh: '这些节点及其连线将从画布中删除。',
      ja: 'ノードとその接続をキャンバスから削除します。',
    },
    worldContentRetained,
    descriptionAfter,
    groupTitle: {
      en: 'Delete this group of {count}?',
      zh: '删除此分组及其中的 {count} 个节点？',
      ja: 'このグループと {count} 件のノードを削除しますか？',
    },
    includesProduction: { en: 'Productions among them: {count}', zh: '其中包含 {count} 个制片节点', ja: 'うちプロダクション：{count} 件' },
    selectionTitle: {
      en: 'Delete {count} selected nodes?',
      zh: '删除所选的 {count} 个节点？',
      ja: '選択した {count} 件のノードを削除しますか？',
    },
  },
  nodeDeleteDialog: {
    confirm: { en: 'Delete', zh: '删除', ja: '削除' },
    descriptionBefore: {
      en: 'The node leaves the canvas together with its connections.',
      zh: '该节点及其连线将从画布中删除。',
      ja: 'ノードとその接続をキャンバスから削除します。',
    },
    worldContentRetained,
    descriptionAfter,
    title: { en: 'Delete this node?', zh: '删除此节点？', ja: 'このノードを削除しますか？' },
  },
  nodeMovedToTrash: { en: 'Node deleted', zh: '节点已删除', ja: 'ノードを削除しました' },
  productionDeleteDialog: {
    /** These follow the description: what was made from the script and stays on the canvas. */
    assets: { en: 'Assets', zh: '资产', ja: 'アセット' },
    compositions: { en: 'Compositions', zh: '合成', ja: 'コンポジション' },
    sharedAssets: { en: 'Assets shared with other productions', zh: '与其他制片共用的资产', ja: 'ほかのプロダクションと共用のアセット' },
    storyboards: { en: 'Storyboard shots', zh: '分镜', ja: '絵コンテのショット' },
    videos: { en: 'Videos', zh: '视频', ja: '動画' },

    confirm: { en: 'Delete production', zh: '删除制片', ja: 'プロダクションを削除' },
    deleted: { en: 'Production deleted', zh: '制片已删除', ja: 'プロダクションを削除しました' },
    descriptionBefore: {
      en: 'Its storyboard goes with it. Its assets, videos and compositions stay on the canvas without it.',
      zh: '其中的分镜将一并删除；相关资产、视频和合成会留在画布上，但不再与它关联。',
      ja: '絵コンテも一緒に削除されます。アセット・動画・コンポジションはキャンバスに残りますが、つながりはなくなります。',
    },
    worldContentRetained,
    descriptionAfter,
    title: { en: 'Delete this production?', zh: '删除此制片？', ja: 'このプロダクションを削除しますか？' },
    undoHint: {
      en: 'Undo brings it back with its storyboard.',
      zh: '撤销即可连同分镜一起恢复。',
      ja: '元に戻すと、絵コンテごと復元されます。',
    },
  },
  undoneWithResults: {
    message: {
      en: 'Undo has removed finished work',
      zh: '撤销操作移除了已完成的内容',
      ja: '元に戻す操作で、作成済みの内容が削除されました',
    },
    description: {
      en: 'Storyboards, pictures and videos that went with their nodes are in the recycle bin.',
      zh: '随节点一并移除的分镜、图片和视频可在回收站中找到。',
      ja: 'ノードと一緒に削除された絵コンテ・画像・動画は、ごみ箱に入っています。',
    },
    bringBack: { en: 'Bring back', zh: '恢复', ja: '復元' },
  },
} satisfies TextTree
