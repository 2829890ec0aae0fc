/*
 * Holds the wording of the sign-in, registration and password recovery forms in English, Chinese
 * and Japanese. Code reaches a text by the dotted path of its nested keys, so
 * t('auth.login.refused') leads to auth, then login, then refused. Renaming or moving a key
 * therefore changes the path that callers must use. The branches aren't private to one form: the
 * fields for a new password borrow auth.register.passwordPlaceholder. The satisfies at the end
 * checks the object against TextTree but keeps its own inferred type, so the exact keys stay known
 * to the type checker.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The names under validation double as results of the field checks: the name "la" gives
 * auth.validation.usernameTooShort, so a new problem needs an entry of the same name here. Limits
 * such as 3, 32, 8, 200 and 6 are written out in the sentences, and nothing ties them to constants
 * like MIN_PASSWORD_LENGTH or CODE_LENGTH; a changed limit means editing each language. Under
 * login, refused answers a failed sign-in without telling whether the account or the password was
 * wrong, loadFailed asks for the password once a stored one is missing, and forgetFailed belongs
 * to unticking the remember box.
 */
export const signInTexts = {
  auth: {
    title: { en: 'Your cloud account', zh: '云端账号', ja: 'クラウドアカウント' },
    description: {
      en: 'Sign in to generate in the cloud with credits.',
      zh: '登录后即可使用积分在云端生成。',
      ja: 'ログインすると、クレジットを使ってクラウドで生成できます。',
    },
    password: { en: 'Password', zh: '密码', ja: 'パスワード' },
    retry: { en: 'Check again', zh: '重新检查', ja: '再確認' },
    verificationUnavailable: {
      en: 'We couldn’t check whether you are signed in.',
      zh: '暂时无法确认登录状态。',
      ja: 'ログイン状態を確認できませんでした。',
    },
    login: {
      tab: { en: 'Sign in', zh: '登录', ja: 'ログイン' },
      identifier: { en: 'Account', zh: '账号', ja: 'アカウント' },
      identifierPlaceholder: {
        en: 'Username, email or phone number',
        zh: '用户名、邮箱或手机号',
        ja: 'ユーザー名、メールアドレス、電話番号',
      },
      passwordPlaceholder: { en: 'Your password', zh: '请输入密码', ja: 'パスワードを入力' },
      savedAccounts: { en: 'Saved accounts', zh: '已保存的账号', ja: '保存済みのアカウント' },
      forgotPassword: { en: 'Forgot your password?', zh: '忘记密码？', ja: 'パスワードをお忘れですか？' },
      rememberCredentials: { en: 'Remember my password', zh: '记住密码', ja: 'パスワードを保存' },
      rememberUnavailable: {
        en: 'This computer has no keychain that could keep a password safe.',
        zh: '本机没有可用的系统钥匙串，无法安全保存密码。',
        ja: 'このコンピューターには、パスワードを安全に保存できるキーチェーンがありません。',
      },
      refused: { en: 'The account or the password is wrong.', zh: '账号或密码不正确。', ja: 'アカウントまたはパスワードが違います。' },
      loadFailed: {
        en: 'The saved password can’t be read. Enter it again.',
        zh: '无法读取已保存的密码，请重新输入。',
        ja: '保存したパスワードを読み取れません。もう一度入力してください。',
      },
      forgetFailed: {
        en: 'The saved password couldn’t be removed. Try again.',
        zh: '未能清除已保存的密码，请重试。',
        ja: '保存したパスワードを削除できませんでした。もう一度お試しください。',
      },
      phoneMethod: { en: 'Sign in with a text message', zh: '手机验证码登录', ja: 'SMS でログイン' },
      passwordMethod: { en: 'Sign in with a password', zh: '密码登录', ja: 'パスワードでログイン' },
      phoneSubmit: { en: 'Sign in or register', zh: '登录 / 注册', ja: 'ログインまたは登録' },
      phoneAutoRegisterHint: {
        en: 'A new number gets an account automatically.',
        zh: '未注册的手机号将自动创建账号。',
        ja: '未登録の番号には新しいアカウントが作成されます。',
      },
    },
    register: {
      tab: { en: 'Register', zh: '注册', ja: '新規登録' },
      username: { en: 'Username', zh: '用户名', ja: 'ユーザー名' },
      usernamePlaceholder: { en: '3 to 32 letters, digits, _ or -', zh: '3–32 位字母、数字、_ 或 -', ja: '3〜32 文字の英数字、_ または -' },
      passwordPlaceholder: { en: 'At least 8 characters', zh: '至少 8 个字符', ja: '8 文字以上' },
      submit: { en: 'Create account', zh: '创建账号', ja: 'アカウントを作成' },
    },
    passwordRecovery: {
      title: { en: 'Set a new password', zh: '找回密码', ja: 'パスワードの再設定' },
      description: {
        en: 'We send a code to the email address of your account.',
        zh: '我们会向账号绑定的邮箱发送验证码。',
        ja: 'アカウントのメールアドレスに確認コードを送信します。',
      },
      backToLogin: { en: 'Back to sign-in', zh: '返回登录', ja: 'ログインに戻る' },
      success: {
        en: 'Your password is changed. Sign in with the new one.',
        zh: '密码已重置，请使用新密码登录。',
        ja: 'パスワードを変更しました。新しいパスワードでログインしてください。',
      },
    },
    validation: {
      requiredIdentifier: {
        en: 'Enter your username, email or phone number.',
        zh: '请输入用户名、邮箱或手机号。',
        ja: 'ユーザー名、メールアドレス、電話番号のいずれかを入力してください。',
      },
      requiredPassword: { en: 'Enter your password.', zh: '请输入密码。', ja: 'パスワードを入力してください。' },
      passwordTooShort: { en: 'Use at least 8 characters.', zh: '密码至少需要 8 个字符。', ja: 'パスワードは 8 文字以上です。' },
      passwordTooLong: {
        en: 'Use at most 200 characters.',
        zh: '密码不能超过 200 个字符。',
        ja: 'パスワードは 200 文字以内です。',
      },
      usernameRequired: { en: 'Choose a username.', zh: '请输入用户名。', ja: 'ユーザー名を入力してください。' },
      usernameChinese: {
        en: 'A username can’t contain Chinese characters. Your display name can.',
        zh: '用户名不能包含汉字，注册后可设置中文昵称。',
        ja: 'ユーザー名に漢字は使えません。表示名には使えます。',
      },
      usernameTooShort: {
        en: 'Use at least 3 characters.',
        zh: '用户名至少需要 3 个字符。',
        ja: 'ユーザー名は 3 文字以上です。',
      },
      usernameTooLong: {
        en: 'Use at most 32 characters.',
        zh: '用户名不能超过 32 个字符。',
        ja: 'ユーザー名は 32 文字以内です。',
      },
      usernameFirstCharacter: { en: 'Begin with a letter or a digit.', zh: '请以字母或数字开头。', ja: '英字または数字で始めてください。' },
      usernameCharacters: {
        en: 'Use only letters, digits, _ and -.',
        zh: '只能使用字母、数字、_ 和 -。',
        ja: '英数字、_、- のみ使えます。',
      },
      emailRequired: { en: 'Enter your email address.', zh: '请输入邮箱地址。', ja: 'メールアドレスを入力してください。' },
      emailTooLong: { en: 'This address is too long.', zh: '邮箱地址过长。', ja: 'メールアドレスが長すぎます。' },
      emailInvalid: {
        en: 'Enter an address like name@example.com.',
        zh: '请输入有效的邮箱，如 name@example.com。',
        ja: 'name@example.com の形式で入力してください。',
      },
      codeSendFirst: { en: 'Request a code first.', zh: '请先获取验证码。', ja: '先に確認コードを送信してください。' },
      codeRequired: { en: 'Enter the code from the email.', zh: '请输入邮件中的验证码。', ja: 'メールの確認コードを入力してください。' },
      codeDigits: { en: 'The code has only digits.', zh: '验证码只包含数字。', ja: '確認コードは数字のみです。' },
      codeLength: { en: 'The code has 6 digits.', zh: '验证码为 6 位数字。', ja: '確認コードは 6 桁です。' },
    },
  },
} satisfies TextTree
