/*
 * Holds the wording of the recycle bin in English, Chinese and Japanese. Code asks for a string by
 * its path under recycleBin, such as recycleBin.actions.empty, so a key that is renamed or moved
 * here has to change wherever that path is used. Words in braces are slots, which
 * interpolateMessage fills from an object with keys of the same names. There is no logic in here,
 * but the code does rely on the slots, on the ends of the group prefixes and on the key names.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * A slot keeps its name in all three languages, because the caller passes one set of values:
 * partial gets success and failed, renamed gets from and to, skippedConnections gets name and
 * count. Its place in the sentence is free. The group prefixes are joined directly to a name, so
 * the English ones end in a space and the others in a full-width colon. parentMissing is used as
 * the message of a failed item and appears after its name. With satisfies the shape is checked
 * while the exact keys stay known to the type checker.
 */
export const recycleBinTexts = {
  actions: {
    empty: { en: 'Empty recycle bin', zh: '清空回收站', ja: 'ごみ箱を空にする' },
    more: { en: 'More', zh: '更多', ja: 'その他' },
    permanentRemove: { en: 'Delete for good', zh: '永久删除', ja: '完全に削除' },
    remove: { en: 'Remove', zh: '移除', ja: '取り除く' },
    restore: { en: 'Restore', zh: '恢复', ja: '元に戻す' },
    restoreParents: { en: 'Restore together', zh: '一并恢复', ja: 'まとめて元に戻す' },
    selectAll: { en: 'Select all', zh: '全选', ja: 'すべて選択' },
    selectGroup: { en: 'Select group', zh: '选择整组', ja: 'グループを選択' },
  },
  confirm: {
    cascade: {
      en: 'Deleted items inside go with them: {count}',
      zh: '其中已删除的 {count} 项内容会一并移除',
      ja: '中にあった削除済みの{count}件も取り除かれます',
    },
    emptyTitle: { en: 'Empty the recycle bin?', zh: '清空回收站？', ja: 'ごみ箱を空にしますか？' },
    parentDescription: {
      en: 'These items belong to something that was deleted or replaced, too. It has to come back first.',
      zh: '所选内容所属的项目、世界或分镜也已删除或被替换，需要先恢复。',
      ja: '選んだ項目が入っていたプロジェクト、ワールド、絵コンテも削除または置き換えられています。先に元に戻す必要があります。',
    },
    parentTitle: { en: 'Restore these, too?', zh: '一并恢复以下内容？', ja: '次の項目も元に戻しますか？' },
    removeTitle: { en: 'Remove from the recycle bin?', zh: '从回收站中移除？', ja: 'ごみ箱から取り除きますか？' },
    skipSystemTrash: {
      en: 'Delete for good, without the system’s trash',
      zh: '不放入系统废纸篓，直接永久删除',
      ja: 'システムのごみ箱に入れず、完全に削除する',
    },
  },
  deletedAt: { en: 'Deleted', zh: '删除时间', ja: '削除日時' },
  description: {
    en: 'What you deleted or replaced, ready to come back',
    zh: '已删除或被替换的内容，可随时恢复',
    ja: '削除したものや置き換えたものを、いつでも元に戻せます',
  },
  empty: {
    description: {
      en: 'Deleted projects, Worlds, nodes and assets wait here.',
      zh: '删除的项目、世界、节点和资产会放在这里。',
      ja: '削除したプロジェクト、ワールド、ノード、アセットがここに入ります。',
    },
    title: { en: 'The recycle bin is empty', zh: '回收站是空的', ja: 'ごみ箱は空です' },
  },
  groups: {
    /** Followed by the project's name. */
    projectPrefix: { en: 'Project: ', zh: '项目：', ja: 'プロジェクト：' },
    projects: { en: 'Projects', zh: '项目', ja: 'プロジェクト' },
    unknown: { en: 'Unknown', zh: '未知', ja: '不明' },
    /** Followed by the World's name. */
    worldPrefix: { en: 'World: ', zh: '世界：', ja: 'ワールド：' },
    worlds: { en: 'Worlds', zh: '世界', ja: 'ワールド' },
  },
  kinds: {
    asset: { en: 'Asset', zh: '资产', ja: 'アセット' },
    node: { en: 'Node', zh: '节点', ja: 'ノード' },
    project: { en: 'Project', zh: '项目', ja: 'プロジェクト' },
    world: { en: 'World', zh: '世界', ja: 'ワールド' },
  },
  loading: { en: 'Opening the recycle bin…', zh: '正在打开回收站…', ja: 'ごみ箱を開いています…' },
  messages: {
    details: { en: 'Details', zh: '详情', ja: '詳細' },
    loadFailed: { en: 'The recycle bin could not be read.', zh: '无法读取回收站。', ja: 'ごみ箱を読み込めませんでした。' },
    parentMissing: {
      en: 'What it belonged to no longer exists.',
      zh: '所属的项目或世界已不存在。',
      ja: '入っていたプロジェクトやワールドがもうありません。',
    },
    parentsLoadFailed: {
      en: 'Projects and Worlds could not be read, so nothing can be restored yet.',
      zh: '无法读取项目和世界，暂时不能恢复。',
      ja: 'プロジェクトとワールドを読み込めないため、いまは元に戻せません。',
    },
    partial: { en: 'Done: {success}, failed: {failed}', zh: '成功 {success} 项，失败 {failed} 项', ja: '完了{success}件、失敗{failed}件' },
    removed: { en: 'Removed', zh: '已移除', ja: '取り除きました' },
    removeFailed: { en: 'The items could not be removed', zh: '移除失败', ja: '取り除けませんでした' },
    renamed: {
      en: '“{from}” is now called “{to}”, because the name was taken.',
      zh: '“{from}”的名称已被占用，恢复为“{to}”。',
      ja: '「{from}」は名前が使われていたため、「{to}」になりました。',
    },
    restored: { en: 'Restored', zh: '已恢复', ja: '元に戻しました' },
    restoreFailed: { en: 'The items could not be restored', zh: '恢复失败', ja: '元に戻せませんでした' },
    skippedConnections: {
      en: '“{name}” lost connections to nodes that are gone: {count}',
      zh: '“{name}”有 {count} 条连线因节点已不存在而未恢复',
      ja: '「{name}」の接続のうち、相手のノードがない{count}本は戻りませんでした',
    },
  },
  title: { en: 'Recycle bin', zh: '回收站', ja: 'ごみ箱' },
  /** Where the program keeps no recycle bin. */
  unavailable: {
    description: {
      en: 'What you delete is gone for good.',
      zh: '删除的内容无法恢复。',
      ja: '削除したものは元に戻せません。',
    },
    title: { en: 'There is no recycle bin here', zh: '此处没有回收站', ja: 'ここにはごみ箱がありません' },
  },
  unknownDate: { en: 'Unknown', zh: '未知', ja: '不明' },
} satisfies TextTree
