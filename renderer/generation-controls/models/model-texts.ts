import type { TextTree } from '../../foundation/texts/text-tree'

export const modelTexts = {
  canvas: {
    modelSelector: {
      label: { en: 'Model', zh: '模型', ja: 'モデル' },
      loading: { en: 'Loading models…', zh: '正在加载模型…', ja: 'モデルを読み込み中…' },
      unavailable: { en: 'No model available', zh: '暂无可用模型', ja: '利用できるモデルがありません' },
      descriptions: {
        script: { en: 'Storyboards and prompts', zh: '分镜与提示词', ja: '絵コンテとプロンプト' },
        image: { en: 'Image generation', zh: '图片生成', ja: '画像生成' },
        video: { en: 'Video generation', zh: '视频生成', ja: '動画生成' },
      },
    },
    prompt: {
      generationModes: {
        label: { en: 'Generation mode', zh: '生成方式', ja: '生成方法' },
        cloud: { en: 'Cloud', zh: '云端', ja: 'クラウド' },
        local: { en: 'Own keys', zh: '自有密钥', ja: '自分のキー' },
      },
      models: {
        gptImage2: { en: 'GPT Image 2', zh: 'GPT Image 2', ja: 'GPT Image 2' },
      },
      providers: {
        kieImage: { en: 'KIE', zh: 'KIE', ja: 'KIE' },
        cloudVideo: { en: 'Cloud', zh: '云端', ja: 'クラウド' },
        kieVideo: { en: 'KIE', zh: 'KIE', ja: 'KIE' },
        runwayVideo: { en: 'Runway', zh: 'Runway', ja: 'Runway' },
        seedanceVideo: { en: 'Seedance', zh: 'Seedance', ja: 'Seedance' },
        volcengineVideo: { en: 'Volcengine', zh: '火山引擎', ja: 'Volcengine' },
      },
      credits: {
        estimated: { en: 'Estimated credits:', zh: '预计消耗积分：', ja: '消費クレジットの目安：' },
      },
    },
  },
  cloudPricing: {
    basePrice: { en: 'Base price', zh: '基础价', ja: '基本価格' },
    basePriceNotice: {
      en: "Offers can't be read right now, so the base price applies.",
      zh: '暂时无法获取优惠信息，按基础价计费。',
      ja: '現在キャンペーン情報を取得できないため、基本価格が適用されます。',
    },
    disabledNotice: {
      en: 'Offers are switched off, so the base price applies.',
      zh: '优惠已停用，按基础价计费。',
      ja: 'キャンペーンは停止中のため、基本価格が適用されます。',
    },
    discount: { en: '{amount}% off', zh: '{amount}折', ja: '{amount}%オフ' },
    snapshotNotice: { en: 'Last confirmed price', zh: '最近一次确认的价格', ja: '最後に確認された価格' },
  },
  account: {
    credits: {
      recharge: {
        goToPayment: { en: 'Buy credits', zh: '去充值', ja: 'クレジットを購入' },
      },
    },
  },
} satisfies TextTree
