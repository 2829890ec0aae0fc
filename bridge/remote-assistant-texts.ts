/** The settings page and the main process's consent dialog say the same things in the same words. */
export const REMOTE_MCP_MESSAGES = {
  title: { zh: '远程助手', en: 'Remote assistants', ja: 'リモートアシスタント' },
  description: {
    zh: '通过 TovanStudio 连接 Grok Bot 等远程助手，使用时需保持桌面端在线。',
    en: 'Connect Grok Bot and other remote assistants through TovanStudio. Your desktop must stay online.',
    ja: 'TovanStudio を通じて Grok Bot などに接続します。デスクトップをオンラインに保ってください。',
  },
  workspace: { zh: '授权工作区', en: 'Authorized workspace', ja: '許可するワークスペース' },
  mode: { zh: '生成方式', en: 'Generation route', ja: '生成方法' },
  local_byok: { zh: '使用自己的模型密钥', en: 'My provider keys', ja: '自分のプロバイダーキー' },
  cloud: { zh: '使用 TovanStudio 积分', en: 'TovanStudio credits', ja: 'TovanStudio クレジット' },
  limit: {
    zh: '每次助手授权最多可提交的生成数量',
    en: 'Maximum generation submissions per assistant authorization',
    ja: 'アシスタント認可ごとの最大生成送信数',
  },
  sharing: {
    zh: '允许分享选定产物，供远程预览和下载',
    en: 'Allow selected outputs to be shared for remote preview and download',
    ja: '選択した出力のリモートプレビューとダウンロードを許可',
  },
  sharingNotice: {
    zh: '选定媒体直接上传至私有存储，已签发的分享链接在短期有效期内仍可访问。',
    en: 'Selected media uploads directly to private storage. Shared links remain usable until their short expiry.',
    ja: '選択したメディアは非公開ストレージへ直接アップロードされます。発行済みリンクは短い有効期限まで利用できます。',
  },
  privacy: {
    zh: '调用参数和结果会经过 TovanStudio，供应商密钥保留在本机，仅开放所选工作区。',
    en: 'Tool arguments and results pass through TovanStudio. Provider keys stay on this desktop. Only the selected workspace is accessible.',
    ja: 'ツールの引数と結果は TovanStudio を経由します。キーはこの端末に保存され、選択したワークスペースのみ利用できます。',
  },
  login: {
    zh: '请先登录以绑定此设备，本地 MCP 和本地 BYOK 仍可匿名使用。',
    en: 'Sign in to bind this desktop. Local MCP and local BYOK remain available without an account.',
    ja: '端末を関連付けるにはログインしてください。ローカル MCP と BYOK は匿名で利用できます。',
  },
  enable: { zh: '开启远程连接', en: 'Enable remote connection', ja: 'リモート接続を有効化' },
  disable: { zh: '断开并撤销授权', en: 'Disconnect and revoke', ja: '切断して認可を取り消す' },
  reconnect: { zh: '重新连接', en: 'Reconnect', ja: '再接続' },
  copy: { zh: '复制远程 MCP 地址', en: 'Copy remote MCP URL', ja: 'リモート MCP URL をコピー' },
  copied: { zh: '已复制远程 MCP 地址。', en: 'Remote MCP URL copied.', ja: 'リモート MCP URL をコピーしました。' },
  error: {
    zh: '连接操作未完成，请检查账号及网络后重试。',
    en: 'Could not complete the connection. Check your account and network, then retry.',
    ja: '接続操作を完了できませんでした。アカウントとネットワークを確認してください。',
  },
  saveHint: {
    zh: '更换工作区、生成方式或数量上限前，请先断开连接。',
    en: 'Disconnect before changing the workspace, route or allowance.',
    ja: 'ワークスペース、生成方法、上限を変更する前に切断してください。',
  },
  status: {
    disabled: { zh: '未开启', en: 'Disabled', ja: '無効' },
    connecting: { zh: '连接中…', en: 'Connecting…', ja: '接続中…' },
    online: { zh: '在线', en: 'Online', ja: 'オンライン' },
    offline: { zh: '离线', en: 'Offline', ja: 'オフライン' },
    expired: { zh: '授权已到期或撤销', en: 'Authorization expired or revoked', ja: '認可が期限切れまたは取り消されました' },
  },
  errors: {
    connection: {
      zh: '连接暂不可用，正在退避重连。',
      en: 'Connection unavailable. Reconnecting with backoff.',
      ja: '接続できません。間隔を空けて再接続しています。',
    },
    authorization: {
      zh: '请重新开启连接以更新授权。',
      en: 'Enable the connection again to renew authorization.',
      ja: '接続を再度有効にして認可を更新してください。',
    },
    secureStorage: {
      zh: '安全凭据存储不可用。',
      en: 'Secure credential storage is unavailable.',
      ja: '安全な認証情報ストレージを利用できません。',
    },
    httpsRequired: {
      zh: '远程连接需要 HTTPS 后端地址。',
      en: 'Remote access requires a secure HTTPS backend.',
      ja: 'リモート接続には HTTPS バックエンドが必要です。',
    },
  },
  consentTitle: { zh: '开启远程助手', en: 'Enable remote assistants', ja: 'リモートアシスタントを有効化' },
  consentMessage: {
    zh: '允许远程助手使用此工作区？',
    en: 'Allow remote assistants to use this workspace?',
    ja: 'リモートアシスタントにこのワークスペースの利用を許可しますか？',
  },
  consentPrivacy: {
    zh: '已连接的助手可读取和修改此工作区，并在选定数量上限内提交生成。调用参数和结果会经过 TovanStudio，供应商密钥保留在本机。你可以随时在设置中撤销授权。',
    en: 'A connected assistant can read and modify this workspace and submit generation within the selected allowance. Tool arguments and results pass through TovanStudio. Provider keys remain on this desktop. Revoke access at any time in Settings.',
    ja: '接続されたアシスタントはこのワークスペースを読み書きし、選択した上限内で生成を送信できます。引数と結果は TovanStudio を経由し、キーはこの端末に保存されます。設定からいつでも取り消せます。',
  },
  allow: { zh: '开启连接', en: 'Enable connection', ja: '接続を有効化' },
  deny: { zh: '取消', en: 'Cancel', ja: 'キャンセル' },
  sharingAllowed: { zh: '允许分享选定产物。', en: 'Selected output sharing is allowed.', ja: '選択した出力の共有を許可します。' },
  sharingDenied: { zh: '不允许分享产物。', en: 'Output sharing is disabled.', ja: '出力の共有は無効です。' },
}
