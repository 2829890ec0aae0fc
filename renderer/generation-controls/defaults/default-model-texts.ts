import type { TextTree } from '../../foundation/texts/text-tree'

export const defaultModelTexts = {
  canvas: {
    modelQuickAccess: {
      title: { en: 'Default models', zh: '默认模型', ja: '既定のモデル' },
      hint: { en: 'Choose how new generations are made', zh: '选择新生成任务的默认方式', ja: '新しい生成の方法を選ぶ' },
      configTitle: { en: 'Default models', zh: '默认模型', ja: '既定のモデル' },
      globalNote: {
        en: 'For all projects. A node keeps what you chose on it.',
        zh: '对所有项目生效；已在节点上手动选择的保持不变。',
        ja: 'すべてのプロジェクトに適用されます。ノードで選んだ設定は変わりません。',
      },
      defaultMode: { en: 'Generate with', zh: '默认生成方式', ja: '既定の生成方法' },
      modes: {
        cloud: { en: 'Cloud', zh: '云端', ja: 'クラウド' },
        local: { en: 'Own keys', zh: '自有密钥', ja: '自分のキー' },
      },
      selectModes: {
        recommended: { en: 'Recommended', zh: '推荐', ja: 'おすすめ' },
      },
      capabilities: {
        text: { en: 'Text', zh: '文本', ja: 'テキスト' },
        image: { en: 'Images', zh: '图片', ja: '画像' },
        video: { en: 'Videos', zh: '视频', ja: '動画' },
      },
      providers: {
        gemini: { en: 'Gemini', zh: 'Gemini', ja: 'Gemini' },
        openai: { en: 'OpenAI', zh: 'OpenAI', ja: 'OpenAI' },
        openrouter: { en: 'OpenRouter', zh: 'OpenRouter', ja: 'OpenRouter' },
        custom: { en: 'Custom service', zh: '自定义服务', ja: 'カスタムサービス' },
        kie: { en: 'Media service', zh: '媒体服务', ja: 'メディアサービス' },
        seedream: { en: 'Seedream', zh: 'Seedream', ja: 'Seedream' },
        runway: { en: 'Runway', zh: 'Runway', ja: 'Runway' },
        volcengine: { en: 'Volcengine', zh: '火山引擎', ja: 'Volcengine' },
      },
      unconfigured: { en: 'Not set up', zh: '未配置', ja: '未設定' },
      localSetupHint: {
        en: "Add a provider's key in the settings to generate with it.",
        zh: '在设置中添加供应商密钥后即可开始生成。',
        ja: '設定でプロバイダーのキーを追加すると生成できます。',
      },
      configureProviders: { en: 'Add keys', zh: '添加密钥', ja: 'キーを追加' },
      cloudDefaultBlocked: {
        en: 'No cloud model is available right now.',
        zh: '当前没有可用的云端模型。',
        ja: '現在利用できるクラウドモデルがありません。',
      },
      localDefaultBlocked: {
        en: "Add a provider's key in the settings first.",
        zh: '请先在设置中添加供应商密钥。',
        ja: '先に設定でプロバイダーのキーを追加してください。',
      },
      switchFailed: {
        en: "The default couldn't be changed. Try again.",
        zh: '默认设置未能更改，请重试。',
        ja: '既定の設定を変更できませんでした。もう一度お試しください。',
      },
      switchSucceeded: {
        cloud: { en: 'New generations use the cloud.', zh: '新的生成任务将使用云端。', ja: '新しい生成にはクラウドを使います。' },
        local: { en: 'New generations use your own keys.', zh: '新的生成任务将使用自有密钥。', ja: '新しい生成には自分のキーを使います。' },
      },
    },
  },
} satisfies TextTree
