import type { TextTree } from '../../foundation/texts/text-tree'

export const updateTexts = {
  settings: {
    generation: {
      checkUpdate: { en: 'Check for updates', zh: '检查更新', ja: 'アップデートを確認' },
      clientUpdateDescription: {
        en: 'You are using version {version}.',
        zh: '当前版本为 {version}。',
        ja: 'バージョン{version}を使用しています。',
      },
      clientUpdateAvailable: {
        en: 'Version {version} can be downloaded.',
        zh: '可以下载版本 {version}。',
        ja: 'バージョン{version}をダウンロードできます。',
      },
      clientUpdateDevelopmentMode: {
        en: 'Version {version}. A development build looks for updates, but installs none.',
        zh: '版本 {version}。开发版只检查更新，不会安装。',
        ja: 'バージョン{version}。開発ビルドは確認のみ行い、インストールはしません。',
      },
    },
  },
  desktopUpdate: {
    notice: {
      version: { en: '{current} → {version}', zh: '{current} → {version}', ja: '{current} → {version}' },
      backgroundHint: {
        en: 'You can go on working during the download.',
        zh: '下载期间可以继续工作。',
        ja: 'ダウンロード中も作業を続けられます。',
      },
    },
    actions: {
      cancelDownload: { en: 'Cancel download', zh: '取消下载', ja: 'ダウンロードを中止' },
      downloadUpdate: { en: 'Download update', zh: '下载更新', ja: 'アップデートをダウンロード' },
      openInstaller: { en: 'Open installer', zh: '打开安装程序', ja: 'インストーラーを開く' },
      restartInstall: { en: 'Restart and install', zh: '重启并安装', ja: '再起動してインストール' },
      retry: { en: 'Try again', zh: '重试', ja: '再試行' },
    },
    dialog: {
      readyTitle: { en: 'The update is ready', zh: '更新已就绪', ja: 'アップデートの準備ができました' },
      readyDescription: {
        en: 'Your work is saved, then the studio restarts with version {version}.',
        zh: '保存你的工作后，程序将以版本 {version} 重新启动。',
        ja: '作業を保存してから、バージョン{version}で再起動します。',
      },
      blockedDescription: {
        en: 'Generations are still waiting or running: {count}. Install when they have finished.',
        zh: '还有 {count} 个生成任务在排队或运行，请在完成后安装。',
        ja: '待機中または実行中の生成が{count}件あります。完了後にインストールしてください。',
      },
      manualInstallerError: {
        en: 'The installer could not be opened. Download the update again.',
        zh: '无法打开安装程序，请重新下载更新。',
        ja: 'インストーラーを開けませんでした。もう一度ダウンロードしてください。',
      },
    },
    errors: {
      UPDATE_CHECK_FAILED: {
        en: 'Updates could not be checked. Check your connection, then retry.',
        zh: '无法检查更新，请检查网络后重试。',
        ja: 'アップデートを確認できませんでした。接続を確認して再試行してください。',
      },
      UPDATE_MANIFEST_INVALID: {
        en: 'The description of the update can’t be read. Try again later.',
        zh: '无法读取更新说明，请稍后重试。',
        ja: 'アップデート情報を読み取れません。しばらくしてからお試しください。',
      },
      UPDATE_MANIFEST_SIGNATURE_INVALID: {
        en: 'The update’s signature is not valid, so it is not used.',
        zh: '更新的签名无效，已被拒绝。',
        ja: 'アップデートの署名が無効なため、使用しません。',
      },
      UPDATE_VERSION_REVOKED: {
        en: 'This update has been withdrawn.',
        zh: '此更新已被撤回。',
        ja: 'このアップデートは取り下げられました。',
      },
      UPDATE_INSTALL_VERSION_MISMATCH: {
        en: 'The last installation did not bring the expected version. Try again.',
        zh: '上次安装后的版本与预期不符，请重试。',
        ja: '前回のインストールで想定したバージョンになりませんでした。もう一度お試しください。',
      },
      UPDATE_CONFIGURATION_MISSING: {
        en: 'You are using version {current}. Updates are not set up in this build.',
        zh: '当前版本为 {current}。此版本未配置更新。',
        ja: 'バージョン{current}を使用しています。このビルドではアップデートは設定されていません。',
      },
      UPDATE_UNSUPPORTED_PLATFORM: {
        en: 'You are using version {current}. On this system the studio doesn’t update itself.',
        zh: '当前版本为 {current}。在此系统上程序不会自动更新。',
        ja: 'バージョン{current}を使用しています。このシステムでは自動アップデートは行われません。',
      },
      UPDATE_UNSUPPORTED_OS: {
        en: 'The update needs a newer version of your operating system.',
        zh: '此更新需要更高版本的操作系统。',
        ja: 'このアップデートには、より新しいOSが必要です。',
      },
      UPDATE_DEVELOPMENT_MODE: {
        en: 'A development build installs no updates.',
        zh: '开发版不会安装更新。',
        ja: '開発ビルドではアップデートをインストールしません。',
      },
      UPDATE_DOWNLOAD_CANCELLED: { en: 'The download was cancelled.', zh: '下载已取消。', ja: 'ダウンロードを中止しました。' },
      UPDATE_DOWNLOAD_FAILED: {
        en: 'The update could not be downloaded. Check your connection, then retry.',
        zh: '无法下载更新，请检查网络后重试。',
        ja: 'アップデートをダウンロードできませんでした。接続を確認して再試行してください。',
      },
      UPDATE_HASH_MISMATCH: {
        en: 'The download is damaged. Download it again.',
        zh: '下载的文件已损坏，请重新下载。',
        ja: 'ダウンロードしたファイルが壊れています。もう一度ダウンロードしてください。',
      },
      UPDATE_GENERATION_TASK_ACTIVE: {
        en: 'Install the update when your generations have finished.',
        zh: '请在生成任务完成后安装更新。',
        ja: '生成が完了してからインストールしてください。',
      },
      UPDATE_SAVE_TIMEOUT: {
        en: 'Saving your work took too long, so nothing was installed. Try again.',
        zh: '保存工作超时，未安装更新，请重试。',
        ja: '作業の保存に時間がかかったため、インストールしませんでした。もう一度お試しください。',
      },
      UPDATE_INSTALL_PERMISSION_DENIED: {
        en: 'The system didn’t allow the installation. Open the installer yourself.',
        zh: '系统不允许安装，请手动打开安装程序。',
        ja: 'システムがインストールを許可しませんでした。インストーラーを手動で開いてください。',
      },
      UPDATE_INVALID_INSTALL_LOCATION: {
        en: 'The studio can’t be updated where it is now. Open the installer yourself.',
        zh: '无法在当前位置更新程序，请手动打开安装程序。',
        ja: '現在の場所ではアップデートできません。インストーラーを手動で開いてください。',
      },
      UPDATE_SILENT_INSTALL_FAILED: {
        en: 'The installation failed. Open the installer yourself.',
        zh: '安装失败，请手动打开安装程序。',
        ja: 'インストールに失敗しました。インストーラーを手動で開いてください。',
      },
      UPDATE_UNKNOWN: {
        en: 'Something went wrong with the update. Try again.',
        zh: '更新出了问题，请重试。',
        ja: 'アップデートで問題が発生しました。もう一度お試しください。',
      },
    },
  },
} satisfies TextTree
