/*
 * Keeps the wording for the account and for signing in, as two trees of nested groups that end in
 * leaves with en, zh and ja. Components ask for a leaf by its path, so a key that is renamed here
 * has to be renamed in those paths too. Nothing is computed; the trees are plain constants.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The path account.logout, for one, ends at the leaf whose English text is “Sign out”. `satisfies`
 * checks the shape against TextTree but leaves the exact keys in the type, which an annotation
 * would widen away.
 */
export const accountTexts = {
  credits: {
    balance: { en: 'Credits', zh: '积分', ja: 'クレジット' },
  },
  logout: { en: 'Sign out', zh: '退出登录', ja: 'ログアウト' },
  logoutDialog: {
    sending: {
      en: 'Sending your latest changes to the cloud…',
      zh: '正在将最近的修改发送到云端…',
      ja: '最新の変更をクラウドに送信しています…',
    },
    unsent: {
      en: 'Some changes haven’t reached the cloud yet, so your other devices don’t have them. They go when you sign in here again.',
      zh: '部分修改尚未发送到云端，其他设备上还看不到。在这台电脑上再次登录后会继续发送。',
      ja: '一部の変更はまだクラウドに届いておらず、ほかのデバイスにはありません。ここで再度サインインすると送信されます。',
    },
    credentialChoice: { en: 'Saved sign-in', zh: '已保存的登录信息', ja: '保存されたログイン情報' },
    description: {
      en: 'Your projects and Worlds stay on this computer.',
      zh: '项目和世界会保留在这台电脑上。',
      ja: 'プロジェクトとワールドはこのコンピューターに残ります。',
    },
    forget: {
      description: { en: 'Next time you enter your password.', zh: '下次登录时需要输入密码。', ja: '次回はパスワードの入力が必要です。' },
      title: { en: 'Forget my password here', zh: '清除本机保存的密码', ja: 'このコンピューターからパスワードを消す' },
    },
    loadFailed: {
      en: 'The saved sign-in could not be read.',
      zh: '无法读取已保存的登录信息。',
      ja: '保存されたログイン情報を読み込めませんでした。',
    },
    loggingOut: { en: 'Signing out…', zh: '正在退出…', ja: 'ログアウト中…' },
    preserve: {
      description: { en: 'Next time one click is enough.', zh: '下次可以一键登录。', ja: '次回はワンクリックでログインできます。' },
      title: { en: 'Remember my password here', zh: '在本机保留密码', ja: 'このコンピューターにパスワードを残す' },
      unavailable: { en: 'Your password isn’t saved here.', zh: '本机没有保存密码。', ja: 'パスワードは保存されていません。' },
    },
    title: { en: 'Sign out?', zh: '退出登录？', ja: 'ログアウトしますか？' },
  },
} satisfies TextTree

/**
 * The noCloud group serves two places that have to agree: the account menu takes its badge and
 * title, and NoCloudDialog shows the same title with the description and the button for own keys.
 * A new title therefore has to read well both as a menu item and as a heading.
 */
export const authTexts = {
  checking: { en: 'Just a moment…', zh: '请稍候…', ja: '少しお待ちください…' },
  sessionEnded: {
    en: 'Your session has ended. Sign in again to get back to your account’s projects.',
    zh: '登录已失效。重新登录后即可回到账号下的项目。',
    ja: 'セッションが終了しました。もう一度ログインすると、アカウントのプロジェクトに戻れます。',
  },
  signInAgain: { en: 'Sign in again', zh: '重新登录', ja: '再ログイン' },
  noCloud: {
    badge: { en: 'Not set up', zh: '未设置', ja: '未設定' },
    title: { en: 'No cloud service is set up', zh: '尚未设置云服务', ja: 'クラウドサービスが設定されていません' },
    description: {
      en: 'This copy of TovanStudio has no account service to sign in to, and no credits. Storyboards, images and videos can all be made with your own provider keys.',
      zh: '当前的 TovanStudio 没有可登录的账号服务，也不使用积分。分镜、图片和视频都可以用你自己的供应商密钥生成。',
      ja: 'この TovanStudio にはログインできるアカウントサービスもクレジットもありません。絵コンテ、画像、動画はすべて自分のプロバイダーキーで生成できます。',
    },
    useOwnKeys: { en: 'Use my own keys', zh: '使用自有密钥', ja: '自分のキーを使う' },
  },
  login: {
    submit: { en: 'Sign in', zh: '登录', ja: 'ログイン' },
  },
} satisfies TextTree
