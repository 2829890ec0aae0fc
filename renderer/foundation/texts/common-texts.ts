import type { TextTree } from './text-tree'

/** Texts that many screens share. */
export const commonTexts = {
  actions: {
    cancel: { en: 'Cancel', zh: '取消', ja: 'キャンセル' },
    close: { en: 'Close', zh: '关闭', ja: '閉じる' },
  },
} satisfies TextTree
