import type { TextTree } from '../foundation/texts/text-tree'

export const settingsTexts = {
  settings: {
    title: { en: 'Settings', zh: '设置', ja: '設定' },
    sections: {
      generation: { en: 'Generation', zh: '生成', ja: '生成' },
      generationDescription: {
        en: 'The models that new texts, images and videos start with.',
        zh: '新的文本、图片和视频默认使用的模型。',
        ja: '新しいテキスト、画像、動画で最初に使うモデルです。',
      },
      providers: { en: 'Own keys', zh: '自有密钥', ja: '自分のキー' },
      mcp: { en: 'Assistants', zh: '助手连接', ja: 'アシスタント接続' },
      network: { en: 'Network', zh: '网络', ja: 'ネットワーク' },
      networkDescription: {
        en: 'How the studio reaches providers and the web.',
        zh: '程序连接供应商和网络的方式。',
        ja: 'プロバイダーやウェブへの接続方法です。',
      },
      diagnostics: { en: 'Updates', zh: '更新', ja: 'アップデート' },
      diagnosticsDescription: {
        en: 'Keep the studio current, and send its logs when support asks for them.',
        zh: '保持程序为最新版本，并在客服需要时发送日志。',
        ja: 'アプリを最新に保ち、サポートから依頼されたときにログを送信します。',
      },
      workspace: { en: 'Workspace', zh: '工作区', ja: 'ワークスペース' },
      workspaceDescription: {
        en: 'Your projects and Worlds are kept as files in this folder.',
        zh: '你的项目和世界以文件形式保存在此文件夹中。',
        ja: 'プロジェクトとワールドは、このフォルダーにファイルとして保存されます。',
      },
    },
    proxy: {
      title: { en: 'Proxy', zh: '代理', ja: 'プロキシ' },
      subtitle: {
        en: 'Requests to providers take this way.',
        zh: '发往供应商的请求都经由此设置。',
        ja: 'プロバイダーへのリクエストはこの経路を通ります。',
      },
      mode: { en: 'Connection', zh: '连接方式', ja: '接続方法' },
      modeSystem: { en: 'Same as the system', zh: '跟随系统', ja: 'システムの設定に従う' },
      modeFixed: { en: 'Through this proxy server', zh: '使用指定的代理服务器', ja: '指定したプロキシサーバーを使う' },
      proxyRules: { en: 'Proxy server', zh: '代理服务器', ja: 'プロキシサーバー' },
      proxyRulesPlaceholder: { en: 'Such as http://127.0.0.1:8080', zh: '例如 http://127.0.0.1:8080', ja: '例：http://127.0.0.1:8080' },
      bypassRules: { en: 'Hosts to reach without the proxy', zh: '不经代理的主机', ja: 'プロキシを使わないホスト' },
      bypassRulesPlaceholder: { en: 'Such as *.example.com;10.0.0.5', zh: '例如 *.example.com;10.0.0.5', ja: '例：*.example.com;10.0.0.5' },
      save: { en: 'Save proxy', zh: '保存代理', ja: 'プロキシを保存' },
      effect: {
        en: 'Saving interrupts running transfers. Pages and pictures from the web follow after a restart.',
        zh: '保存会中断正在进行的传输。网页和网络图片在重启后才使用新设置。',
        ja: '保存すると実行中の転送は中断されます。ウェブのページや画像には再起動後に適用されます。',
      },
      saved: { en: 'The proxy is saved and in use.', zh: '代理已保存并生效。', ja: 'プロキシを保存して適用しました。' },
      ruleRefused: {
        en: 'The proxy server needs a host and a port, such as http://127.0.0.1:8080 or socks5://127.0.0.1:1080.',
        zh: '代理服务器需要主机和端口，例如 http://127.0.0.1:8080 或 socks5://127.0.0.1:1080。',
        ja: 'プロキシサーバーにはホストとポートが必要です（例：http://127.0.0.1:8080、socks5://127.0.0.1:1080）。',
      },
      loginRefused: {
        en: 'A username and password can’t be saved here. A login is taken only from the environment variable HTTPS_PROXY.',
        zh: '此处不能保存用户名和密码。登录信息只能来自环境变量 HTTPS_PROXY。',
        ja: 'ユーザー名とパスワードはここには保存できません。ログイン情報は環境変数 HTTPS_PROXY からのみ読み込まれます。',
      },
      sourceManual: { en: 'In use: what was set here', zh: '当前使用：此处的设置', ja: '現在の設定元：この画面' },
      sourceEnvironment: { en: 'In use: the environment variables', zh: '当前使用：环境变量', ja: '現在の設定元：環境変数' },
      sourceSystem: { en: 'In use: the system’s settings', zh: '当前使用：系统设置', ja: '現在の設定元：システム' },
      unavailable: {
        en: 'The proxy can be set only in the desktop program.',
        zh: '只能在桌面程序中设置代理。',
        ja: 'プロキシはデスクトップ版でのみ設定できます。',
      },
    },
    diagnostics: {
      title: { en: 'Logs for support', zh: '提供给客服的日志', ja: 'サポート用のログ' },
      privacy: {
        en: 'Only the program’s logs are sent. Keys and passwords are removed from them first.',
        zh: '只发送程序日志，其中的密钥和密码会先被移除。',
        ja: '送信されるのはプログラムのログだけです。キーとパスワードは事前に取り除かれます。',
      },
      range: { en: 'Period', zh: '时间范围', ja: '期間' },
      lastHour: { en: 'The last hour', zh: '最近一小时', ja: '過去1時間' },
      lastDay: { en: 'The last day', zh: '最近一天', ja: '過去1日' },
      lastWeek: { en: 'The last week', zh: '最近一周', ja: '過去1週間' },
      upload: { en: 'Send logs', zh: '发送日志', ja: 'ログを送信' },
      uploaded: {
        en: 'Sent. Tell support this code: {code}',
        zh: '已发送。请把此代码告诉客服：{code}',
        ja: '送信しました。サポートにこのコードをお伝えください：{code}',
      },
      failed: {
        en: 'The logs could not be sent. Try again.',
        zh: '日志发送失败，请重试。',
        ja: 'ログを送信できませんでした。もう一度お試しください。',
      },
      notSetUp: {
        en: 'Sending logs is not set up in this build.',
        zh: '此版本未配置日志发送。',
        ja: 'このビルドではログの送信は設定されていません。',
      },
      signInFirst: {
        en: 'Sign in first, so that support knows whose logs they are.',
        zh: '请先登录，以便客服确认日志归属。',
        ja: 'どなたのログか分かるよう、先にログインしてください。',
      },
    },
    workspace: {
      path: { en: 'Folder', zh: '文件夹', ja: 'フォルダー' },
      openFolder: { en: 'Open folder', zh: '打开文件夹', ja: 'フォルダーを開く' },
      copyPath: { en: 'Copy path', zh: '复制路径', ja: 'パスをコピー' },
      pathCopied: { en: 'Path copied', zh: '路径已复制', ja: 'パスをコピーしました' },
      copyFailed: { en: 'The path could not be copied.', zh: '无法复制路径。', ja: 'パスをコピーできませんでした。' },
      status: { en: 'State', zh: '状态', ja: '状態' },
      lastScan: { en: 'Last read', zh: '上次扫描', ja: '前回のスキャン' },
      neverScanned: { en: 'Not yet', zh: '尚未扫描', ja: '未スキャン' },
      contents: { en: 'Contents', zh: '内容', ja: '内容' },
      counts: {
        en: 'Projects: {projects} · Worlds: {worlds}',
        zh: '{projects} 个项目 · {worlds} 个世界',
        ja: 'プロジェクト {projects}件 · ワールド {worlds}件',
      },
      conflictHelp: {
        en: 'Choose which content to keep. Until then the folder is not read again.',
        zh: '请选择要保留的内容。在此之前不会重新扫描文件夹。',
        ja: '残す内容を選んでください。それまでフォルダーは再スキャンされません。',
      },
      desktopOnly: {
        en: 'The workspace folder can be set only in the desktop program.',
        zh: '只能在桌面程序中设置工作区文件夹。',
        ja: 'ワークスペースフォルダーはデスクトップ版でのみ設定できます。',
      },
    },
  },
  projects: {
    byok: {
      updated: { en: 'Saved', zh: '保存于', ja: '保存日時' },
    },
    workspaceFolder: {
      choose: { en: 'Choose folder', zh: '选择文件夹', ja: 'フォルダーを選択' },
      notConfigured: { en: 'No folder is chosen', zh: '尚未选择文件夹', ja: 'フォルダーが選択されていません' },
      ready: { en: 'Up to date', zh: '已是最新', ja: '最新の状態' },
      scanning: { en: 'Reading the folder…', zh: '正在扫描文件夹…', ja: 'フォルダーをスキャン中…' },
      selected: { en: 'The workspace folder is set', zh: '已设置工作区文件夹', ja: 'ワークスペースフォルダーを設定しました' },
      conflictTitle: {
        en: 'The folder and the studio differ',
        zh: '文件夹与程序中的内容不一致',
        ja: 'フォルダーとアプリの内容が違います',
      },
    },
  },
} satisfies TextTree
