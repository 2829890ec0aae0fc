/*
 * Holds the texts of the package table in English, Chinese and Japanese, as data without logic.
 * The nesting is the address: the table asks for `account.credits.recharge.catalog.selectPackage`,
 * which is the path of keys down to the three translations. Some of these paths are put together
 * at run time, such as the pager labels from `previous` and `next`, so a search for the full key
 * doesn't find every use. `satisfies` checks the shape of the tree and still leaves the exact keys
 * in its type.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Several keys are values from elsewhere and have to be spelled like them. `test_001` is the
 * package id that `package-rules` keeps from being sold by card, the six keys under `benefits` are
 * the codes that make a package a business one, and `images`, `tasks` and `seconds` are the units
 * of a model variant. Words in braces, such as `{quantity}`, are placeholders: they are the same
 * in all three languages and must not be translated, while their place in the sentence may differ.
 */
export const packageTexts = {
  account: {
    credits: {
      recharge: {
        catalog: {
          title: { en: 'Credit packages', zh: '积分套餐', ja: 'クレジットパッケージ' },
          selectPackage: { en: 'Packages', zh: '套餐', ja: 'パッケージ' },
          business: { en: 'Business', zh: '企业', ja: 'ビジネス' },
          personal: { en: 'Personal', zh: '个人', ja: '個人' },
          businessSupport: { en: 'Business services', zh: '企业服务', ja: 'ビジネス向けサービス' },
          personalSupport: { en: 'Included', zh: '套餐包含', ja: '含まれるもの' },
          starterBenefit: {
            en: 'Credits for all cloud models',
            zh: '积分适用于所有云端模型',
            ja: 'すべてのクラウドモデルに対応',
          },
          oneTime: {
            en: 'One payment, no subscription.',
            zh: '一次性支付，不会自动续费。',
            ja: '1 回限りのお支払いで、自動更新はありません。',
          },
          pagination: {
            previous: { en: 'Earlier packages', zh: '上一组套餐', ja: '前のパッケージ' },
            next: { en: 'Further packages', zh: '下一组套餐', ja: '次のパッケージ' },
          },
          estimates: {
            video: { en: 'Enough for video', zh: '约可生成视频', ja: '生成できる動画の目安' },
            image: { en: 'Or for images', zh: '或约可生成图片', ja: 'または画像の目安' },
            loading: { en: 'Loading prices', zh: '正在加载价格', ja: '価格を読み込み中' },
            images: { en: '{quantity} images', zh: '{quantity} 张', ja: '{quantity} 枚' },
            tasks: { en: '{quantity} runs', zh: '{quantity} 次', ja: '{quantity} 回' },
            seconds: { en: '{quantity} s', zh: '{quantity} 秒', ja: '{quantity} 秒' },
            sourceQuote: { en: 'By source', zh: '按原视频计价', ja: '元動画による' },
            defaultResolution: { en: 'Priced at use', zh: '使用时计价', ja: '使用時に算出' },
            unavailable: { en: 'No price now', zh: '暂无报价', ja: '価格なし' },
            upToFour: { en: 'Each run gives up to four images.', zh: '每次最多生成 4 张图片。', ja: '1 回で最大 4 枚生成されます。' },
            resolution: { en: 'Resolution', zh: '分辨率', ja: '解像度' },
            switchResolution: { en: 'Switch to {resolution}', zh: '切换到 {resolution}', ja: '{resolution} に切り替え' },
            moreBenefits: { en: 'Show all models', zh: '查看全部模型', ja: 'すべてのモデルを表示' },
            lessBenefits: { en: 'Show fewer models', zh: '收起模型', ja: '表示を減らす' },
          },
          packages: {
            starter_20: {
              name: { en: 'Starter', zh: '入门', ja: 'スターター' },
            },
            team_1000: {
              name: { en: 'Standard', zh: '标准', ja: 'スタンダード' },
            },
            growth_2000: {
              name: { en: 'Growth', zh: '进阶', ja: 'グロース' },
            },
            production_5000: {
              name: { en: 'Production', zh: '制作', ja: 'プロダクション' },
            },
            training_10000: {
              name: { en: 'Training', zh: '培训', ja: 'トレーニング' },
            },
            enterprise_50000: {
              name: { en: 'Enterprise', zh: '企业', ja: 'エンタープライズ' },
            },
            test_001: {
              name: { en: 'One-cent test', zh: '一分钱测试', ja: '少額テスト' },
              badge: { en: 'Test', zh: '测试', ja: 'テスト' },
            },
            custom: {
              name: { en: 'Amount of your choice', zh: '自定义金额', ja: '指定した金額' },
            },
          },
        },
        benefits: {
          workflow_consultation: { en: 'Workflow consultation', zh: '工作流咨询', ja: 'ワークフローの相談' },
          team_training_1: { en: 'One team training', zh: '1 次团队培训', ja: 'チーム研修 1 回' },
          team_training_3: { en: 'Three team trainings', zh: '3 次团队培训', ja: 'チーム研修 3 回' },
          dedicated_service: { en: 'A contact of your own', zh: '专属服务', ja: '専任サポート' },
          priority_escalation: { en: 'Priority support', zh: '问题优先处理', ja: '優先サポート' },
          workflow_delivery: { en: 'A workflow built for you', zh: '工作流定制交付', ja: 'ワークフローの構築' },
        },
      },
    },
  },
} satisfies TextTree
