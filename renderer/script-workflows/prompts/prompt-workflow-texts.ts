import type { TextTree } from '../../foundation/texts/text-tree'

export const promptWorkflowTexts = {
  canvas: {
    scriptDialog: {
      prompts: {
        compositionFailed: { en: 'The prompt could not be composed.', zh: '提示词编写失败。', ja: 'プロンプトを作成できませんでした。' },
        batchCompositionFailed: {
          en: 'Some prompts were not composed. Each of those shots tells why.',
          zh: '部分提示词未能编写，原因见对应镜头。',
          ja: '一部のプロンプトは作成されませんでした。理由は各ショットで確認できます。',
        },
        unclearLeftOut: {
          en: 'Some prompts were left out, as they may already have been charged for. Compose each in the storyboard.',
          zh: '部分提示词可能已计费，因此已跳过。请在分镜中逐个编写。',
          ja: '一部のプロンプトは、すでに課金された可能性があるため対象外です。絵コンテで個別に作成してください。',
        },
        filmedLeftOut: {
          en: 'Shots whose clips were made without a prompt were left out. To have one all the same, compose it in the storyboard.',
          zh: '未使用提示词就已生成片段的镜头已跳过。如仍需要提示词，请在分镜中逐个编写。',
          ja: 'プロンプトなしでクリップを生成したショットは対象外です。必要な場合は、絵コンテで個別に作成してください。',
        },
        replacement: {
          title: { en: 'Replace prompts written by hand?', zh: '替换手写的提示词？', ja: '手書きのプロンプトを置き換えますか？' },
          description: {
            en: 'Some prompts that are out of date were written by hand (clips: {clips}). New ones will replace them. To get one back, open it and bring back the previous prompt.',
            zh: '部分待更新的提示词是手写的（片段：{clips}），重新编写会替换它们。如需找回，请打开该提示词并恢复上一版。',
            ja: '要更新のプロンプトの一部は手書きです（クリップ：{clips}）。新しく作成すると置き換わります。元に戻すには、そのプロンプトを開いて前のものに戻してください。',
          },
          confirm: { en: 'Replace', zh: '替换', ja: '置き換える' },
        },
        pictureMissing: {
          en: "The picture's description is missing. Say what the shot shows.",
          zh: '缺少画面描述，请先填写镜头的画面。',
          ja: '画面の説明がありません。ショットに何が映るかを入力してください。',
        },
        changedWhileComposing: {
          en: 'The shot was changed while its prompt was being composed. Try again.',
          zh: '编写提示词期间镜头已被修改，请重试。',
          ja: 'プロンプトの作成中にショットが変更されました。もう一度お試しください。',
        },
        compositionUnavailable: {
          en: 'Prompts can only be composed in the desktop app.',
          zh: '提示词只能在桌面应用中编写。',
          ja: 'プロンプトはデスクトップアプリでのみ作成できます。',
        },
      },
    },
    nodeTopBar: {
      disabled: {
        scriptAssetsNotReady: {
          en: 'The storyboard’s assets and shot grouping have to be ready first.',
          zh: '请先完成分镜的资产整理和镜头编组。',
          ja: '先に絵コンテのアセットとショットのグループ化を完了してください。',
        },
      },
    },
  },
} satisfies TextTree
