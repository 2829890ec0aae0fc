/*
 * Holds the English, Chinese and Japanese wording for confirming an email address or a phone
 * number by code, and for choosing a new password. The outer names spell out the full key path, so
 * the tree stands in TEXT_FAMILIES without a wrapper: `sendCode` under `email` has the key
 * auth.email.sendCode.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The names in braces are filled in later, so {seconds}, {email} and {minutes} must be spelled the
 * same in all three languages. "6 digits" goes with CODE_LENGTH, to which readCode cuts: change
 * both together. Other families add to `auth` and `account` too, so a new name must be free there
 * as well.
 */
export const verificationTexts = {
  auth: {
    email: {
      address: { en: 'Email', zh: '邮箱', ja: 'メールアドレス' },
      placeholder: { en: 'name@example.com', zh: 'name@example.com', ja: 'name@example.com' },
      code: { en: 'Code', zh: '验证码', ja: '確認コード' },
      codePlaceholder: { en: '6 digits', zh: '6 位数字', ja: '6 桁の数字' },
      sendCode: { en: 'Send code', zh: '获取验证码', ja: 'コードを送信' },
      resendCode: { en: 'Send again', zh: '重新发送', ja: '再送信' },
      resendCountdown: { en: 'Again in {seconds} s', zh: '{seconds} 秒后重发', ja: '{seconds} 秒後に再送信' },
      codeSent: {
        en: 'Sent to {email}. Valid for {minutes} min.',
        zh: '已发送至 {email}，{minutes} 分钟内有效。',
        ja: '{email} に送信しました。有効期限は {minutes} 分です。',
      },
      validityHint: {
        en: 'A code is valid for a few minutes. Check your spam folder too.',
        zh: '验证码几分钟内有效，如未收到请查看垃圾邮件。',
        ja: 'コードの有効期限は数分です。迷惑メールもご確認ください。',
      },
      expired: {
        en: 'The code has expired. Request a new one.',
        zh: '验证码已过期，请重新获取。',
        ja: 'コードの有効期限が切れました。再送信してください。',
      },
      identityChanged: {
        en: 'The username or the address has changed. Request a new code.',
        zh: '用户名或邮箱已更改，请重新获取验证码。',
        ja: 'ユーザー名またはアドレスが変わりました。コードを再送信してください。',
      },
    },
    phone: {
      number: { en: 'Phone number', zh: '手机号', ja: '電話番号' },
      code: { en: 'Code', zh: '验证码', ja: '確認コード' },
      sendCode: { en: 'Send code', zh: '获取验证码', ja: 'コードを送信' },
      resendCountdown: { en: 'Again in {seconds} s', zh: '{seconds} 秒后重发', ja: '{seconds} 秒後に再送信' },
      validityHint: { en: 'A code is valid for a few minutes.', zh: '验证码几分钟内有效。', ja: 'コードの有効期限は数分です。' },
    },
  },
  account: {
    passwordReset: {
      newPassword: { en: 'New password', zh: '新密码', ja: '新しいパスワード' },
      confirmPassword: { en: 'New password again', zh: '确认新密码', ja: '新しいパスワード（確認）' },
      mismatch: { en: 'The two passwords differ.', zh: '两次输入的密码不一致。', ja: 'パスワードが一致しません。' },
      action: { en: 'Change password', zh: '修改密码', ja: 'パスワードを変更' },
    },
  },
} satisfies TextTree
