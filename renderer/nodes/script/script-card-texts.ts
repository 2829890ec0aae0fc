/*
 * Holds the script card's texts in three languages, as a tree whose path is the key given to the
 * translate function.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * Some keys are put together at run time, such as readyFromSource or storyMissing and generating
 * or regenerating, so a search for the full key won't find their use. The {count} mark is filled
 * in by interpolateMessage and must stay in each language.
 */
export const scriptCardTexts = {
  canvas: {
    nodeCards: {
      script: {
        generateFromStory: { en: 'Start from a story', zh: '从故事生成', ja: 'ストーリーから作る' },
        writeStoryboard: { en: 'Import a storyboard', zh: '导入分镜表', ja: '絵コンテを読み込む' },
        readyFromSource: {
          en: 'Ready to turn the connected story into a storyboard',
          zh: '已连接故事，可以生成分镜',
          ja: 'つないだストーリーから絵コンテを生成できます',
        },
        storyMissing: {
          en: 'A story is missing: write or import it in the connected text',
          zh: '还缺少故事：请在连接的文本中写入或导入',
          ja: 'つないだテキストにストーリーを書くか、取り込んでください',
        },
        generating: { en: 'Writing the storyboard', zh: '正在生成分镜', ja: '絵コンテを生成中' },
        regenerating: { en: 'Writing the storyboard again', zh: '正在重新生成分镜', ja: '絵コンテを再生成中' },
        writtenShots: { en: 'Shots written: {count}', zh: '已写好 {count} 镜', ja: '{count} ショットまで作成' },
        open: { en: 'Open storyboard', zh: '打开分镜', ja: '絵コンテを開く' },
      },
    },
  },
} satisfies TextTree
