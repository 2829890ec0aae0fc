/*
 * Holds the wording of the profile screen and of the credit history, each text in English, Chinese
 * and Japanese. The nesting is part of the contract, because callers reach a text by its dotted
 * path, as in t('account.credits.transaction.recharge'). Some paths are put together at run time
 * from billing data, so renaming a branch under credits.transaction changes what the rows of the
 * history say. Words in braces are slots: transaction-rules.ts fills {name} through
 * interpolateMessage, and the slot has to be spelled the same in all three languages.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Under transaction, the branch names follow data values. general is looked up with the kind of a
 * transaction, so it needs a leaf for each kind that can reach it. The branches with underscores
 * match the generationKind or generationOperation of a task and hold consume and refund: a
 * refunded video_upscale task leads to transaction.video_upscale.refund. generation is the
 * fallback for tasks without wording of their own, so it has to keep both leaves. The satisfies
 * clause checks the shape against TextTree yet keeps the exact keys in the inferred type, which a
 * plain type annotation would widen away.
 */
export const profileTexts = {
  account: {
    title: { en: 'Account', zh: '账号', ja: 'アカウント' },
    displayName: { en: 'Display name', zh: '昵称', ja: '表示名' },
    username: { en: 'Username', zh: '用户名', ja: 'ユーザー名' },
    email: { en: 'Email', zh: '邮箱', ja: 'メール' },
    unbound: { en: 'Not set', zh: '未绑定', ja: '未設定' },
    avatar: {
      change: { en: 'Change picture', zh: '更换头像', ja: '画像を変更' },
    },
    emailBinding: {
      bindTitle: { en: 'Add an email address', zh: '绑定邮箱', ja: 'メールアドレスを追加' },
      description: {
        en: 'With it you can sign in and set a new password.',
        zh: '绑定后可用邮箱登录和找回密码。',
        ja: 'ログインやパスワードの再設定に使えます。',
      },
      bindAction: { en: 'Add address', zh: '确认绑定', ja: 'アドレスを追加' },
    },
    phone: {
      label: { en: 'Phone', zh: '手机号', ja: '電話番号' },
      bindTitle: { en: 'Add a phone number', zh: '绑定手机号', ja: '電話番号を追加' },
      description: {
        en: 'With it you can sign in by text message.',
        zh: '绑定后可用短信验证码登录。',
        ja: 'SMS でログインできるようになります。',
      },
      bindAction: { en: 'Add number', zh: '确认绑定', ja: '番号を追加' },
    },
    passwordReset: {
      openAction: { en: 'Change password', zh: '修改密码', ja: 'パスワードを変更' },
      title: { en: 'Change your password', zh: '修改密码', ja: 'パスワードの変更' },
      description: {
        en: 'We send a code to your email address. You stay signed in.',
        zh: '我们会向你的邮箱发送验证码，修改后仍保持登录。',
        ja: 'メールアドレスに確認コードを送信します。ログイン状態は保たれます。',
      },
    },
    credits: {
      description: {
        en: 'Credits pay for what you generate in the cloud.',
        zh: '积分用于支付云端生成。',
        ja: 'クレジットはクラウドでの生成に使われます。',
      },
      refresh: { en: 'Refresh balance and history', zh: '刷新余额和明细', ja: '残高と履歴を更新' },
      historyTitle: { en: 'Credit history', zh: '积分明细', ja: 'クレジット履歴' },
      recordCount: { en: 'Entries: {count}', zh: '共 {count} 条', ja: '{count} 件' },
      time: { en: 'Time', zh: '时间', ja: '日時' },
      reason: { en: 'For', zh: '说明', ja: '内容' },
      change: { en: 'Change', zh: '变动', ja: '増減' },
      balanceAfter: { en: 'Balance', zh: '余额', ja: '残高' },
      empty: { en: 'No credits have come or gone yet.', zh: '还没有积分记录。', ja: 'クレジットの履歴はまだありません。' },
      loading: { en: 'Loading…', zh: '正在加载…', ja: '読み込み中…' },
      loadMore: { en: 'Show more', zh: '加载更多', ja: 'さらに表示' },
      loadingMore: { en: 'Loading more…', zh: '正在加载更多…', ja: '読み込み中…' },
      transaction: {
        recharge: { en: 'Credits bought', zh: '积分充值', ja: 'クレジット購入' },
        rechargePackage: { en: 'Package bought: {name}', zh: '购买{name}套餐', ja: '{name}パッケージの購入' },
        general: {
          grant: { en: 'Credits added', zh: '积分发放', ja: 'クレジット付与' },
          consume: { en: 'Credits used', zh: '积分消耗', ja: 'クレジット使用' },
          refund: { en: 'Credits refunded', zh: '积分退还', ja: 'クレジット返還' },
        },
        generation: {
          consume: { en: 'Generation', zh: '生成', ja: '生成' },
          refund: { en: 'Refund: generation', zh: '生成退款', ja: '生成の返還' },
        },
        image_generation: {
          consume: { en: 'Image generation', zh: '图片生成', ja: '画像生成' },
          refund: { en: 'Refund: image generation', zh: '图片生成退款', ja: '画像生成の返還' },
        },
        image_upscale: {
          consume: { en: 'Image upscaling', zh: '图片高清放大', ja: '画像の高解像度化' },
          refund: { en: 'Refund: image upscaling', zh: '图片高清放大退款', ja: '画像の高解像度化の返還' },
        },
        video_generation: {
          consume: { en: 'Video generation', zh: '视频生成', ja: '動画生成' },
          refund: { en: 'Refund: video generation', zh: '视频生成退款', ja: '動画生成の返還' },
        },
        video_upscale: {
          consume: { en: 'Video upscaling', zh: '视频高清放大', ja: '動画の高解像度化' },
          refund: { en: 'Refund: video upscaling', zh: '视频高清放大退款', ja: '動画の高解像度化の返還' },
        },
        script_generation: {
          consume: { en: 'Storyboard generation', zh: '分镜生成', ja: '絵コンテ生成' },
          refund: { en: 'Refund: storyboard generation', zh: '分镜生成退款', ja: '絵コンテ生成の返還' },
        },
        script_shot_grouping: {
          consume: { en: 'Shot grouping', zh: '镜头编组', ja: 'ショットのグループ化' },
          refund: { en: 'Refund: shot grouping', zh: '镜头编组退款', ja: 'ショットのグループ化の返還' },
        },
        video_prompt_optimization: {
          consume: { en: 'Video prompt writing', zh: '视频提示词生成', ja: '動画プロンプトの作成' },
          refund: { en: 'Refund: video prompt writing', zh: '视频提示词生成退款', ja: '動画プロンプトの作成の返還' },
        },
        video_prompt_polish: {
          consume: { en: 'Video prompt polish', zh: '视频提示词润色', ja: '動画プロンプトの推敲' },
          refund: { en: 'Refund: video prompt polish', zh: '视频提示词润色退款', ja: '動画プロンプトの推敲の返還' },
        },
      },
    },
  },
  assistantRuntime: {
    tokenReservation: { en: 'Assistant: credits reserved', zh: '助手对话预扣', ja: 'アシスタント：クレジットの仮押さえ' },
    tokenRefund: { en: 'Assistant: unused credits returned', zh: '助手对话未用积分退还', ja: 'アシスタント：未使用クレジットの返還' },
  },
} satisfies TextTree
