/*
 * Holds the words of the add menu in three languages. The keys under groups must match the menu
 * group ids, because AddNodeMenu builds the text key from the id.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const modulePickerTexts = {
  groups: {
    media: { en: 'Media', zh: '媒体', ja: 'メディア' },
    planning: { en: 'Shot planning', zh: '镜头设计', ja: 'ショット設計' },
    story: { en: 'Story', zh: '故事', ja: 'ストーリー' },
  },
  optional: { en: 'Optional', zh: '可选', ja: '任意' },
  title: { en: 'Add a node', zh: '添加节点', ja: 'ノードを追加' },
} satisfies TextTree

export const actionMenuTexts = {
  paste: { en: 'Paste', zh: '粘贴', ja: '貼り付け' },
  title: { en: 'Bring in', zh: '导入', ja: '取り込む' },
  upload: { en: 'Upload files', zh: '上传文件', ja: 'ファイルを追加' },
} satisfies TextTree
