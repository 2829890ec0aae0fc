import { commonErrorTexts } from '../errors/common-error-texts'
import type { TextTree } from './text-tree'

/** Texts that many screens share. */
export const commonTexts = {
  actions: {
    approve: { en: 'Got it', zh: '知道了', ja: 'OK' },
    back: { en: 'Back', zh: '返回', ja: '戻る' },
    cancel: { en: 'Cancel', zh: '取消', ja: 'キャンセル' },
    close: { en: 'Close', zh: '关闭', ja: '閉じる' },
    confirm: { en: 'Confirm', zh: '确认', ja: '確定' },
    delete: { en: 'Delete', zh: '删除', ja: '削除' },
    edit: { en: 'Edit', zh: '编辑', ja: '編集' },
    new: { en: 'New', zh: '新建', ja: '新規作成' },
    regenerate: { en: 'Generate again', zh: '重新生成', ja: '再生成' },
    rename: { en: 'Rename', zh: '重命名', ja: '名前を変更' },
    rescan: { en: 'Scan again', zh: '重新扫描', ja: '再スキャン' },
    retry: { en: 'Retry', zh: '重试', ja: '再試行' },
    retrySave: { en: 'Save again', zh: '重新保存', ja: '再保存' },
    save: { en: 'Save', zh: '保存', ja: '保存' },
    undo: { en: 'Undo', zh: '撤销', ja: '元に戻す' },
    viewAll: { en: 'View all', zh: '查看全部', ja: 'すべて表示' },
  },
  mediaComing: { en: 'On its way from your other device', zh: '正在从你的另一台设备传来', ja: 'ほかのデバイスから転送中' },
  mediaUnsent: {
    en: 'Not in the cloud yet, only on your other device',
    zh: '尚未存入云端，仅在你的另一台设备上',
    ja: 'まだクラウドになく、ほかのデバイスにだけあります',
  },
  pictureMissing: { en: 'This picture can’t be shown', zh: '无法显示这张图片', ja: 'この画像を表示できません' },
  /** Between the names of a list. */
  listSeparator: { en: ', ', zh: '、', ja: '、' },
  /** Summaries of the notices that lie across a card: a few words, the details follow elsewhere. */
  cardNotices: {
    exportBlocked: { en: 'Not ready to export', zh: '暂时无法导出', ja: 'まだ書き出せません' },
    exportFailed: { en: 'Export failed', zh: '导出失败', ja: '書き出しに失敗' },
    generationFailed: { en: 'Generation failed', zh: '生成失败', ja: '生成に失敗' },
    operationFailed: { en: 'That did not work', zh: '操作失败', ja: '処理に失敗' },
    recovering: { en: 'Fetching the result', zh: '正在取回结果', ja: '結果を取得中' },
    saveFailed: { en: 'Could not be saved', zh: '保存失败', ja: '保存に失敗' },
    savePending: { en: 'Not saved yet', zh: '尚未保存', ja: '未保存' },
    saving: { en: 'Saving', zh: '正在保存', ja: '保存中' },
    stale: { en: 'Out of date', zh: '待更新', ja: '要更新' },
  },
  columns: {
    name: { en: 'Name', zh: '名称', ja: '名前' },
    workspace: { en: 'Workspace', zh: '工作区', ja: 'ワークスペース' },
  },
  display: {
    cards: { en: 'Cards', zh: '卡片', ja: 'カード' },
    label: { en: 'View', zh: '显示方式', ja: '表示方法' },
    list: { en: 'List', zh: '列表', ja: 'リスト' },
  },
  errorBoundary: {
    title: { en: 'The studio ran into a problem', zh: '程序遇到了问题', ja: '問題が発生しました' },
    description: {
      en: 'What you have saved is safe. Reload the view to go on.',
      zh: '已保存的内容不会丢失。重新载入后即可继续。',
      ja: '保存済みの内容は失われていません。再読み込みすると続けられます。',
    },
    retry: { en: 'Reload', zh: '重新载入', ja: '再読み込み' },
  },
  errors: commonErrorTexts,
  loading: { en: 'Loading', zh: '正在加载', ja: '読み込み中' },
  notifications: { en: 'Notifications', zh: '通知', ja: '通知' },
  /** The counts stand directly behind, before or between these texts. */
  package: {
    exporting: { en: 'Exporting…', zh: '正在导出…', ja: '書き出しています…' },
    importAsCopy: { en: 'Import as a copy', zh: '作为副本导入', ja: 'コピーとして読み込む' },
    importing: { en: 'Importing, {percent}%', zh: '正在导入 {percent}%', ja: '読み込み中 {percent}%' },
    importingRecords: {
      en: 'All files are here. Setting up the project…',
      zh: '文件已全部导入，正在建立项目…',
      ja: 'ファイルはすべて読み込みました。プロジェクトを準備しています…',
    },
    importedBlobCount: { en: 'Media files imported: ', zh: '已导入媒体文件：', ja: '読み込んだメディアファイル：' },
    removedAssetCount: { en: 'Assets moved to the recycle bin: ', zh: '已移到回收站的资产：', ja: 'ごみ箱に移動したアセット：' },
    includedBlobCount: { en: 'Media files included: ', zh: '包含媒体文件：', ja: '含まれるメディアファイル：' },
    mergeSameId: { en: 'Merge', zh: '合并', ja: '統合する' },
    missingBlobWarningPrefix: { en: 'Media files that could not be found: ', zh: '有 ', ja: '見つからないメディアファイルが' },
    missingBlobWarningSuffix: {
      en: '. Everything else is complete.',
      zh: ' 个媒体文件找不到，其余内容完整。',
      ja: '件あります。ほかの内容はそろっています。',
    },
    moreMissingPrefix: { en: 'and ', zh: '另有 ', ja: 'ほか' },
    moreMissingSuffix: { en: ' more', zh: ' 个', ja: '件' },
    replaceSameId: { en: 'Replace', zh: '替换', ja: '置き換える' },
    unreadable: {
      en: 'The file is damaged or of another kind.',
      zh: '文件已损坏或类型不符。',
      ja: 'ファイルが壊れているか、種類が違います。',
    },
  },
  sort: {
    createdAt: { en: 'Created', zh: '创建时间', ja: '作成日時' },
    label: { en: 'Sort by', zh: '排序', ja: '並べ替え' },
    updatedAt: { en: 'Last edited', zh: '最近编辑', ja: '最終編集' },
  },
  status: {
    completed: { en: 'Done', zh: '已完成', ja: '完了' },
    failed: { en: 'Failed', zh: '失败', ja: '失敗' },
    pending: { en: 'Waiting', zh: '等待中', ja: '待機中' },
    running: { en: 'Running', zh: '进行中', ja: '実行中' },
  },
  unsaved: {
    title: { en: 'Discard your changes?', zh: '放弃修改？', ja: '変更を破棄しますか？' },
    description: {
      en: 'What you typed here isn’t saved.',
      zh: '此处输入的内容尚未保存。',
      ja: 'ここに入力した内容は保存されていません。',
    },
    continue: { en: 'Keep editing', zh: '继续编辑', ja: '編集を続ける' },
    discard: { en: 'Discard changes', zh: '放弃修改', ja: '変更を破棄' },
  },
  validation: {
    duplicateName: {
      en: 'That name is taken. Choose another one.',
      zh: '名称已被使用，请换一个。',
      ja: 'この名前は使われています。別の名前にしてください。',
    },
  },
} satisfies TextTree
