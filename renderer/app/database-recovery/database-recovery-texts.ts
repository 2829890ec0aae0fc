/*
 * Holds the wording of the recovery screens in English, Chinese and Japanese: what happened to the
 * database, what can be done, and what to expect afterwards. The tree leaves out its own outer
 * name, which TEXT_FAMILIES adds, so `title` here is databaseRecovery.title for the screen. The
 * gate uses `checking` before any state is known; the screen then picks its title and description
 * by the state. The group `lost` is for a library whose own file can't be used any more, where the
 * ways back are a backup or a new library filled from the workspace folder.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Shared by the two questions below, `confirm` and `developmentConfirm`, so a change here changes
 * the button in both. The constant has no key of its own: it is reached as
 * databaseRecovery.confirm.cancel and databaseRecovery.developmentConfirm.cancel, and as these are
 * two different paths, the test for clashing keys has nothing to report. If one of the questions
 * needs another word, give it its own entry in place of the shared one.
 */
const cancel = { en: 'Cancel', zh: '取消', ja: 'キャンセル' }

/**
 * `satisfies` checks the shape and still keeps the exact names, from which the type of the keys is
 * derived. The names under `errors` are not free to choose: the screen builds keys from the error
 * code and from repairFailed or requestFailed, so renaming one cuts it off from its case. {date},
 * {version} and {folder} must stay the same in all three languages, since a value is filled in by
 * name; the screen passes `date` to backupAvailable, for example. The tests of the gate look for
 * English wording, down to the single ellipsis character in "Repairing…".
 */
export const databaseRecoveryTexts = {
  actions: {
    checkAgain: { en: 'Check again', zh: '重新检查', ja: 'もう一度確認' },
    exit: { en: 'Quit', zh: '退出', ja: '終了' },
    moreOptions: { en: 'More options', zh: '更多选项', ja: 'その他の方法' },
    newLibrary: { en: 'Make a new library', zh: '新建库', ja: '新しいライブラリを作る' },
    openFolder: { en: 'Show backups', zh: '打开备份文件夹', ja: 'バックアップを表示' },
    repair: { en: 'Repair and restart', zh: '修复并重新启动', ja: '修復して再起動' },
    repairing: { en: 'Repairing…', zh: '正在修复…', ja: '修復中…' },
    restore: { en: 'Go back to the backup', zh: '恢复备份', ja: 'バックアップに戻す' },
    useIsolatedDevelopmentData: { en: 'Start with separate test data', zh: '使用独立的测试数据启动', ja: '別のテストデータで起動' },
  },
  advancedDescription: {
    en: 'Only if nothing else helps:',
    zh: '仅在其他方法无效时使用：',
    ja: 'ほかの方法で解決しないときだけ使ってください：',
  },
  backup: {
    backupSourceVersion: { en: 'Backup made by version', zh: '备份所用版本', ja: 'バックアップ時のバージョン' },
    backupTargetSchema: { en: 'Backup made for format', zh: '备份对应的数据库格式', ja: 'バックアップの対象形式' },
    createdAt: { en: 'Backup from', zh: '备份时间', ja: 'バックアップ日時' },
    currentAppVersion: { en: 'This version', zh: '当前版本', ja: '現在のバージョン' },
    currentTargetSchema: { en: 'Database format', zh: '数据库格式', ja: 'データベース形式' },
    errorCode: { en: 'Error code', zh: '错误代码', ja: 'エラーコード' },
    size: { en: 'Backup size', zh: '备份大小', ja: 'バックアップのサイズ' },
  },
  backupAvailable: {
    en: 'A backup from {date} is safe.',
    zh: '{date} 的备份完好无损。',
    ja: '{date}のバックアップが無事に残っています。',
  },
  checking: { en: 'Opening your library…', zh: '正在打开你的库…', ja: 'ライブラリを開いています…' },
  confirm: {
    cancel,
    description: {
      en: 'Your library returns to the state before the update. Changes since then are lost. Open it with version {version} afterwards.',
      zh: '你的库会恢复到更新前的状态，之后的更改会丢失。恢复后请使用 {version} 版本打开。',
      ja: 'ライブラリはアップデート前の状態に戻り、それ以降の変更は失われます。その後はバージョン{version}で開いてください。',
    },
    restore: { en: 'Go back to the backup', zh: '恢复备份', ja: 'バックアップに戻す' },
    title: { en: 'Go back to the backup?', zh: '恢复备份？', ja: 'バックアップに戻しますか？' },
  },
  description: {
    en: 'The studio stopped before it could harm anything.',
    zh: '程序已及时停止，你的内容没有受损。',
    ja: '内容を守るため、起動を止めました。',
  },
  developmentConfirm: {
    cancel,
    description: {
      en: 'The studio restarts with an empty library. Your own stays as it is.',
      zh: '程序将以空库重新启动，你现有的库保持不变。',
      ja: '空のライブラリで再起動します。いまのライブラリはそのまま残ります。',
    },
    restart: { en: 'Restart', zh: '重新启动', ja: '再起動' },
    title: { en: 'Start with separate test data?', zh: '使用独立的测试数据启动？', ja: '別のテストデータで起動しますか？' },
  },
  errors: {
    DATABASE_BACKUP_FAILED: {
      en: 'No backup could be made, so your library was left as it is. Free some space on the drive, then start again.',
      zh: '未能创建备份，因此你的库没有改动。请清理磁盘空间后重新启动。',
      ja: 'バックアップを作れなかったため、ライブラリには手を付けていません。ドライブの空きを作ってから起動し直してください。',
    },
    DATABASE_BACKUP_UNAVAILABLE: {
      en: 'The backup is missing or damaged. Your library was left as it is.',
      zh: '备份缺失或已损坏，你的库没有改动。',
      ja: 'バックアップがないか、壊れています。ライブラリには手を付けていません。',
    },
    DATABASE_DAMAGED: {
      en: 'The file that holds your library is damaged. It is kept, whatever you choose here.',
      zh: '保存库的文件已损坏。无论你选择哪种方式，该文件都会保留。',
      ja: 'ライブラリのファイルが壊れています。どの方法を選んでも、このファイルは残ります。',
    },
    DATABASE_MISSING: {
      en: 'The file that holds your library is missing or empty.',
      zh: '保存库的文件已丢失或为空。',
      ja: 'ライブラリのファイルが見つからないか、空になっています。',
    },
    DATABASE_MIGRATION_FAILED: {
      en: 'Your library could not be prepared for this version. It is unchanged.',
      zh: '你的库未能升级到此版本，内容没有改动。',
      ja: 'ライブラリをこのバージョン用に更新できませんでした。内容は変わっていません。',
    },
    DATABASE_MIGRATION_RETRY_BLOCKED: {
      en: 'This version failed to prepare your library before. It is unchanged.',
      zh: '此版本上次未能升级你的库，内容没有改动。',
      ja: '前回も、このバージョンでライブラリを更新できませんでした。内容は変わっていません。',
    },
    DATABASE_RESTORE_FAILED: {
      en: 'The backup could not be brought back. It is still there.',
      zh: '未能恢复备份，备份仍然保留。',
      ja: 'バックアップに戻せませんでした。バックアップは残っています。',
    },
    DATABASE_SCHEMA_NEWER_THAN_CLIENT: {
      en: 'A newer version of the studio has used this library. Install that version to open it.',
      zh: '你的库已由更高版本打开过，请安装该版本后再使用。',
      ja: 'このライブラリは新しいバージョンで使われています。そのバージョンをインストールして開いてください。',
    },
    DATABASE_STARTUP_FAILED: {
      en: 'Your library could not be opened. Its files were left as they are.',
      zh: '无法打开你的库，文件没有改动。',
      ja: 'ライブラリを開けませんでした。ファイルには手を付けていません。',
    },
    repairFailed: { en: 'The repair did not succeed.', zh: '修复未成功。', ja: '修復できませんでした。' },
    requestFailed: {
      en: 'That did not work. Try again.',
      zh: '操作失败，请重试。',
      ja: 'うまくいきませんでした。もう一度お試しください。',
    },
  },
  lost: {
    backup: {
      en: 'A backup from {date} is safe. Newer work is read from your workspace folder.',
      zh: '{date} 的备份完好无损，之后的内容会从工作区文件夹读取。',
      ja: '{date}のバックアップが無事に残っています。それ以降の内容はワークスペースフォルダーから読み込みます。',
    },
    folder: {
      en: 'A new library takes your projects and worlds from {folder}.',
      zh: '新库会从 {folder} 读取你的项目和世界。',
      ja: '新しいライブラリは、{folder}からプロジェクトとワールドを読み込みます。',
    },
    restored: {
      en: 'Quit, then start the studio again.',
      zh: '请退出，然后重新启动程序。',
      ja: '終了して、もう一度起動してください。',
    },
    unknownFolder: {
      en: 'A new library takes your projects and worlds from your workspace folder, once you have chosen it again.',
      zh: '重新选择工作区文件夹后，新库会从中读取你的项目和世界。',
      ja: 'ワークスペースフォルダーを選び直すと、新しいライブラリがプロジェクトとワールドを読み込みます。',
    },
  },
  repairDescription: {
    en: 'A repair tries again on a copy and restarts the studio.',
    zh: '修复会在副本上重试，然后重新启动程序。',
    ja: '修復では、コピーを使ってやり直し、再起動します。',
  },
  repairingDescription: {
    en: 'Keep the studio open. It restarts by itself.',
    zh: '请勿关闭程序，完成后会自动重新启动。',
    ja: '閉じずにお待ちください。終わると自動で再起動します。',
  },
  restoredDescription: {
    en: 'Your library is back as it was before the update. Quit, then open it with the earlier version.',
    zh: '你的库已恢复到更新前的状态。请退出，然后用之前的版本打开。',
    ja: 'ライブラリはアップデート前の状態に戻りました。終了して、以前のバージョンで開いてください。',
  },
  restoredTitle: { en: 'The backup is back', zh: '备份已恢复', ja: 'バックアップに戻しました' },
  startupTitle: { en: 'Your library can’t be opened', zh: '无法打开你的库', ja: 'ライブラリを開けません' },
  title: { en: 'Your library needs a repair', zh: '你的库需要修复', ja: 'ライブラリの修復が必要です' },
} satisfies TextTree
