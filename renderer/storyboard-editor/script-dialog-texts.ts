import type { TextTree } from '../foundation/texts/text-tree'

export const scriptDialogTexts = {
  canvas: {
    nodeCards: {
      script: {
        stepProgress: {
          assets: { en: '{ready} of {total} ready', zh: '已就绪 {ready}/{total}', ja: '{ready}/{total} 準備完了' },
          prompts: {
            en: 'Shot list · {ready} of {total} ready',
            zh: '镜头表 · 已就绪 {ready}/{total}',
            ja: 'ショット表 · {ready}/{total} 準備完了',
          },
          grouping: { en: 'Grouping shots…', zh: '正在编组…', ja: 'ショットをまとめています…' },
          groupingFailed: { en: 'Grouping failed', zh: '编组失败', ja: 'まとめに失敗しました' },
        },
      },
    },
    scriptDialog: {
      seconds: { en: '{count}s', zh: '{count} 秒', ja: '{count} 秒' },
      description: { en: 'Assets, storyboard and video prompts', zh: '资产、分镜与视频提示词', ja: 'アセット、絵コンテ、動画プロンプト' },
      spreadsheet: {
        audit: {
          processing: {
            en: 'The assets of the spreadsheet are still being identified',
            zh: '仍在识别表格中的资产',
            ja: '表のアセットを確認しています',
          },
          processingWithCount: {
            en: 'Shots being read for assets: {count}. You can edit the storyboard meanwhile.',
            zh: '正在从 {count} 个镜头中识别资产，期间可以继续编辑分镜。',
            ja: '{count} ショットからアセットを確認しています。その間も絵コンテを編集できます。',
          },
        },
      },
      footer: {
        generateAllAssets: { en: 'Generate all assets', zh: '生成全部资产', ja: 'すべてのアセットを生成' },
        batchSize: { en: ' ({count})', zh: '（{count}）', ja: '（{count}）' },
        pictureCount: { en: 'Pictures to be made: {count}', zh: '将生成 {count} 张图片', ja: '生成する画像：{count} 枚' },
        composeAllPrompts: { en: 'Compose all prompts', zh: '编写全部提示词', ja: 'すべてのプロンプトを作成' },
        nextStep: { en: 'Next: {step}', zh: '下一步：{step}', ja: '次へ：{step}' },
        materializeStructure: { en: 'Complete the structure', zh: '补全分镜结构', ja: '構成を補完' },
      },
      notices: {
        operationFailed: { en: "That didn't work", zh: '操作未完成', ja: '操作を完了できませんでした' },
        storyboardFailed: { en: "The storyboard couldn't be written", zh: '分镜生成失败', ja: '絵コンテを作成できませんでした' },
        restartRequired: { en: 'Restart to go on with the import', zh: '请重启后继续导入', ja: 'インポートを続けるには再起動してください' },
        importInterrupted: { en: 'The import was interrupted', zh: '导入已中断', ja: 'インポートが中断されました' },
        assetAuditProcessing: {
          en: 'Looking for characters, scenes and props',
          zh: '正在识别角色、场景和道具',
          ja: 'キャラクター、シーン、小道具を確認中',
        },
        assetAuditFailed: { en: "The assets couldn't be identified", zh: '资产识别失败', ja: 'アセットを特定できませんでした' },
        partialVideo: { en: 'No video node was created', zh: '未创建视频节点', ja: '動画ノードは作成されませんでした' },
      },
    },
  },
} satisfies TextTree
