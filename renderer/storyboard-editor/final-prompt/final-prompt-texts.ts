import type { TextTree } from '../../foundation/texts/text-tree'

export const finalPromptTexts = {
  canvas: {
    scriptDialog: {
      promptStatus: {
        ready: { en: 'Ready', zh: '已就绪', ja: '準備完了' },
        pending: { en: 'To compose', zh: '待编写', ja: '未作成' },
        outdated: { en: 'Out of date', zh: '待更新', ja: '要更新' },
        composing: { en: 'Writing', zh: '编写中', ja: '作成中' },
      },
      notices: {
        saving: { en: 'Saving…', zh: '正在保存…', ja: '保存しています…' },
        generating: { en: 'Writing the prompt…', zh: '正在编写提示词…', ja: 'プロンプトを作成しています…' },
        saveFailed: { en: "The prompt couldn't be saved", zh: '提示词保存失败', ja: 'プロンプトを保存できませんでした' },
        promptFailed: { en: "The prompt couldn't be composed", zh: '提示词编写失败', ja: 'プロンプトを作成できませんでした' },
        unsaved: { en: 'Unsaved changes', zh: '有未保存的修改', ja: '未保存の変更があります' },
      },
      prompts: {
        promptEditorTitle: { en: 'Prompt of clip {shot}', zh: '片段 {shot} 的提示词', ja: 'クリップ {shot} のプロンプト' },
        promptEditorDescription: {
          en: 'This text goes to the video model. Type @ to mention an asset.',
          zh: '这段文字会发送给视频模型，输入 @ 可引用资产。',
          ja: 'このテキストが動画モデルに送られます。@ でアセットを参照できます。',
        },
        outdatedReason: {
          en: 'Since this prompt was written, its clip, one beside it, or the production details have changed.',
          zh: '编写这条提示词后，该片段、相邻片段或制作细节有改动。',
          ja: 'このプロンプトの作成後に、クリップ、その前後のクリップ、または制作の詳細が変更されました。',
        },
        promptEditorOwnPrompt: {
          en: 'The clip has its own prompt, which goes to the video model instead of this text. “Use the storyboard’s” beside the clip changes that.',
          zh: '该片段有自己的提示词，发送给视频模型的是它，而不是这段文字。可在片段旁点击“改用分镜提示词”。',
          ja: 'このクリップには独自のプロンプトがあり、動画モデルにはこのテキストではなくそちらが送られます。クリップの横の「絵コンテのものを使う」で切り替えられます。',
        },
        promptEditorPlaceholder: {
          en: 'Write the prompt yourself, or have it composed from the storyboard',
          zh: '手写提示词，或根据分镜自动编写',
          ja: 'プロンプトを入力するか、絵コンテから作成します',
        },
        promptEditorCharacters: { en: '{count} characters', zh: '{count} 字', ja: '{count} 文字' },
        promptEditorGeneratingDescription: {
          en: 'You can close this window; the writing goes on.',
          zh: '可以关闭此窗口，编写会继续进行。',
          ja: 'このウィンドウを閉じても作成は続きます。',
        },
        promptEditorUnsavedDescription: {
          en: 'Your changes count once you save them.',
          zh: '保存后修改才会生效。',
          ja: '変更は保存すると反映されます。',
        },
        promptResultSaving: {
          en: 'The prompt is being stored in the project.',
          zh: '正在把提示词保存到项目。',
          ja: 'プロンプトをプロジェクトに保存しています。',
        },
        promptRetrySave: { en: 'Save again', zh: '重试保存', ja: '保存を再試行' },
        promptRetrySaveDescription: {
          en: 'The prompt was written but not stored. Saving it again costs nothing.',
          zh: '提示词已编写但未保存，重试保存不会再次计费。',
          ja: 'プロンプトは作成済みですが未保存です。再保存に費用はかかりません。',
        },
        savePromptChanges: { en: 'Save changes', zh: '保存修改', ja: '変更を保存' },
        composeAgain: { en: 'Compose again', zh: '重新编写', ja: 'もう一度作成' },
        generateOne: { en: 'Compose prompt', zh: '编写提示词', ja: 'プロンプトを作成' },
        undoPromptGeneration: { en: 'Bring back the previous prompt', zh: '恢复上一版提示词', ja: '前のプロンプトに戻す' },
        dismissPromptError: { en: 'Dismiss the error', zh: '忽略此错误', ja: 'エラーを閉じる' },
        exitConfirmTitle: { en: 'Discard your changes?', zh: '放弃修改？', ja: '変更を破棄しますか？' },
        exitConfirmDescription: {
          en: 'The changes to this prompt are not saved.',
          zh: '这条提示词的修改尚未保存。',
          ja: 'このプロンプトの変更は保存されていません。',
        },
        exitConfirmCancel: { en: 'Keep editing', zh: '继续编辑', ja: '編集を続ける' },
        exitConfirmAction: { en: 'Discard changes', zh: '放弃修改', ja: '変更を破棄' },
      },
    },
  },
} satisfies TextTree
