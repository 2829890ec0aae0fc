/*
 * Holds the wording for the World library: the list, the empty state, the delete dialogs,
 * selecting several Worlds, import and export of packages, draft assets and the sync markers.
 * Nothing is computed here. Each text is an object with the same wording in English, Chinese and
 * Japanese, and the groups nest by the part of the interface that shows them. The texts for
 * importing from a link come from their own module and are hung in under `linkImport`. Some texts
 * have a `{count}` placeholder, while others are only the start of a sentence to which a number is
 * added.
 */
import type { TextTree } from '../../foundation/texts/text-tree'
import { worldLinkImportTexts } from './world-link-import-texts'

/**
 * `satisfies` checks the tree against TextTree but keeps the exact keys in the exported type. A
 * placeholder must be spelled alike in all three languages, though its position may differ: with
 * 3, `listSelection.countMany` gives "3 Worlds selected" and "已选择 3 个世界". English needs `countOne`
 * beside it, whereas "Worlds deleted: {count}" puts the number after a colon and so reads well for
 * 1 and for 3. The English `exportDescription` ends in a space because a number follows directly,
 * as in "Media files included: 12"; the Chinese and Japanese ones end in a full-width colon and
 * need none. `defaultName` has no trailing space in any language.
 */
export const worldTexts = {
  actions: {
    deleteWorld: { en: 'Delete World', zh: '删除世界', ja: 'ワールドを削除' },
    exportWorld: { en: 'Export World', zh: '导出世界', ja: 'ワールドを書き出す' },
    importFromLink: { en: 'From link', zh: '从链接导入', ja: 'リンクから追加' },
    importWorld: { en: 'Import World', zh: '导入世界', ja: 'ワールドを読み込む' },
    more: { en: 'More', zh: '更多', ja: 'その他' },
    newWorld: { en: 'New World', zh: '新建世界', ja: '新規ワールド' },
  },
  /** Followed by a number. */
  defaultName: { en: 'Untitled World', zh: '未命名世界', ja: '無題のワールド' },
  deleteDialog: {
    description: {
      en: 'Projects that use it keep their canvases, but lose their World.',
      zh: '使用它的项目会保留画布，但不再关联世界。',
      ja: 'このワールドを使うプロジェクトのキャンバスは残りますが、ワールドとの結び付きはなくなります。',
    },
    failed: { en: 'The World could not be deleted', zh: '世界删除失败', ja: 'ワールドを削除できませんでした' },
    personalDescription: {
      en: 'It also disappears from your other devices. Projects that use it keep their canvases, but lose their World.',
      zh: '它也会从你的其他设备上消失。使用它的项目会保留画布，但不再关联世界。',
      ja: 'ほかのデバイスからも削除されます。このワールドを使うプロジェクトのキャンバスは残りますが、ワールドとの結び付きはなくなります。',
    },
    title: { en: 'Delete this World?', zh: '删除此世界？', ja: 'このワールドを削除しますか？' },
  },
  drafts: {
    projectSubtitle: {
      en: 'Pictures of this project that belong to no World yet',
      zh: '此项目中尚未归入任何世界的图片',
      ja: 'まだどのワールドにも入っていない、このプロジェクトの画像',
    },
    projectTitle: { en: 'Draft assets', zh: '草稿资产', ja: '下書きアセット' },
  },
  empty: {
    description: {
      en: 'Save a character or a place once, then use it in every film.',
      zh: '角色或地点只需保存一次，便可用于每部影片。',
      ja: 'キャラクターや場所を一度保存すれば、どの作品でも使えます。',
    },
    title: { en: 'No Worlds yet', zh: '还没有世界', ja: 'ワールドはまだありません' },
  },
  library: {
    subtitle: {
      en: 'Characters, scenes and props that every project can share',
      zh: '所有项目都能共用的角色、场景和道具',
      ja: 'どのプロジェクトでも使えるキャラクター・シーン・小道具',
    },
    title: { en: 'Worlds', zh: '世界', ja: 'ワールド' },
  },
  linkImport: worldLinkImportTexts,
  listBatchDelete: {
    deleted: { en: 'Worlds deleted: {count}', zh: '已删除 {count} 个世界', ja: '{count}件のワールドを削除しました' },
    deleting: { en: 'Deleting…', zh: '正在删除…', ja: '削除中…' },
    description: {
      en: 'Selected Worlds: {count}. Their characters, scenes and props go with them.',
      zh: '已选择 {count} 个世界，其中的角色、场景和道具会一并删除。',
      ja: '選択中のワールド：{count}件。キャラクター・シーン・小道具も削除されます。',
    },
    failed: { en: 'The Worlds could not be deleted', zh: '世界删除失败', ja: 'ワールドを削除できませんでした' },
    referenceWarning: {
      en: 'Projects that use them lose their World.',
      zh: '使用它们的项目将不再关联世界。',
      ja: 'これらを使うプロジェクトは、ワールドとの結び付きを失います。',
    },
    title: { en: 'Delete the selected Worlds?', zh: '删除所选世界？', ja: '選択したワールドを削除しますか？' },
  },
  listSelection: {
    batchDelete: { en: 'Delete', zh: '删除', ja: '削除' },
    batchExport: { en: 'Export', zh: '导出', ja: '書き出す' },
    countMany: { en: '{count} Worlds selected', zh: '已选择 {count} 个世界', ja: '{count}件のワールドを選択中' },
    countOne: { en: '1 World selected', zh: '已选择 1 个世界', ja: '1件のワールドを選択中' },
    exported: { en: 'Worlds exported: {count}', zh: '已导出 {count} 个世界', ja: '{count}件のワールドを書き出しました' },
    exportFailed: { en: 'The Worlds could not be exported', zh: '世界导出失败', ja: 'ワールドを書き出せませんでした' },
    toggle: { en: 'Select World', zh: '选择世界', ja: 'ワールドを選択' },
  },
  package: {
    exportCompleteTitle: { en: 'World exported', zh: '世界已导出', ja: 'ワールドを書き出しました' },
    /** Followed by a number. */
    exportDescription: { en: 'Media files included: ', zh: '包含媒体文件：', ja: '含まれるメディアファイル：' },
    exportFailed: { en: 'The World could not be exported', zh: '世界导出失败', ja: 'ワールドを書き出せませんでした' },
    exportPartialTitle: {
      en: 'World exported, with media missing',
      zh: '世界已导出，但缺少部分媒体',
      ja: 'ワールドを書き出しました（一部のメディアなし）',
    },
    importCompleteTitle: { en: 'World imported', zh: '世界已导入', ja: 'ワールドを読み込みました' },
    importDescription: {
      en: 'What should happen if this World is already in your library?',
      zh: '如果库中已有此世界，该如何处理？',
      ja: '同じワールドがすでにライブラリにある場合は、どうしますか？',
    },
    importFailed: { en: 'The World could not be imported', zh: '世界导入失败', ja: 'ワールドを読み込めませんでした' },
    importPartialTitle: {
      en: 'World imported, with media missing',
      zh: '世界已导入，但缺少部分媒体',
      ja: 'ワールドを読み込みました（一部のメディアなし）',
    },
    importTitle: { en: 'Import a World', zh: '导入世界', ja: 'ワールドを読み込む' },
  },
  selection: {
    batchDelete: { en: 'Delete', zh: '删除', ja: '削除' },
    clear: { en: 'Clear selection', zh: '取消选择', ja: '選択を解除' },
    count: { en: '{count} selected', zh: '已选择 {count} 项', ja: '{count}件を選択中' },
    selectAll: { en: 'Select all', zh: '全选', ja: 'すべて選択' },
  },
  stats: {
    characters: { en: 'Characters', zh: '角色', ja: 'キャラクター' },
    props: { en: 'Props', zh: '道具', ja: '小道具' },
    scenes: { en: 'Scenes', zh: '场景', ja: 'シーン' },
  },
  sync: {
    localSharedMarker: { en: 'This device', zh: '本机', ja: 'このデバイス' },
    localSharedMeaning: { en: 'Kept on this computer only', zh: '仅保存在这台电脑上', ja: 'このコンピューターにだけ保存されています' },
    personalMarker: { en: 'Personal', zh: '个人', ja: '個人' },
    personalMeaning: {
      en: 'Belongs to your account and is synced to your other devices',
      zh: '属于你的账号，会同步到你的其他设备',
      ja: 'アカウントに属し、ほかのデバイスとも同期されます',
    },
  },
} satisfies TextTree
