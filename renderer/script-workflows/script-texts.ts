import type { TextTree } from '../foundation/texts/text-tree'

export const scriptTexts = {
  canvas: {
    scriptDialog: {
      generationComplete: { en: 'The storyboard is ready.', zh: '分镜已生成。', ja: '絵コンテができました。' },
      worldRequired: {
        en: 'The World of this project is gone. Choose a World and try again.',
        zh: '该项目绑定的世界已不存在，请重新选择世界后再试。',
        ja: 'このプロジェクトのワールドが見つかりません。ワールドを選んでからやり直してください。',
      },
      regeneration: {
        title: { en: 'Write the storyboard again?', zh: '重新生成分镜？', ja: '絵コンテを再生成しますか？' },
        description: {
          en: 'A new storyboard replaces this one and your edits to it. Shots that are recognised keep their prompts and clips. The clips of all others leave the film and stay on the canvas. The old one goes to the recycle bin.',
          zh: '新的分镜将替换当前分镜及你对它的修改。能对应上的镜头会保留提示词和片段，其余片段会移出影片，仍留在画布上。原来的分镜会移到回收站。',
          ja: '今の絵コンテとその編集内容は、新しい絵コンテに置き換わります。対応するショットのプロンプトとクリップは残ります。ほかのクリップは動画から外れ、キャンバスに残ります。前の絵コンテはごみ箱に移ります。',
        },
        confirm: { en: 'Write again', zh: '重新生成', ja: '再生成' },
      },
      prompts: {
        groupShotsFailed: {
          en: "The shots couldn't be grouped into clips. Try again.",
          zh: '镜头未能编组为片段，请重试。',
          ja: 'ショットをクリップにまとめられませんでした。もう一度お試しください。',
        },
        groupShotsTooLong: {
          en: 'A shot is longer than one clip can be. Shorten it, then combine the shots.',
          zh: '有镜头超过了单个片段的最长时长，请先缩短该镜头再编组。',
          ja: '1本のクリップに収まらない長さのショットがあります。短くしてからまとめてください。',
        },
        groupShotsInterrupted: {
          en: 'Grouping the shots was interrupted. Group them again to go on.',
          zh: '镜头编组被中断，请重新编组后继续。',
          ja: 'ショットのまとめが中断されました。もう一度まとめてください。',
        },
        groupShotsSuccess: {
          en: 'The shots are grouped. Shots: {from}, clips: {to}.',
          zh: '已将 {from} 个镜头编组为 {to} 个片段。',
          ja: '{from}個のショットを{to}本のクリップにまとめました。',
        },
        groupShotsRetained: {
          en: 'Each shot stays a clip of its own.',
          zh: '每个镜头仍各自成为一个视频片段。',
          ja: 'どのショットも単独のクリップのままです。',
        },
        groupShotsRetainedReasons: { en: ' Reasons: ', zh: '原因：', ja: '理由：' },
      },
      notices: { downloadFailed: { en: 'Saving failed', zh: '保存失败', ja: '保存に失敗しました' } },
    },
  },
} satisfies TextTree
