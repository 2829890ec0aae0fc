import type { TextTree } from '../../foundation/texts/text-tree'

export const projectFolderTexts = {
  all: { en: 'Select all', zh: '全选', ja: 'すべて選択' },
  clear: { en: 'Clear selection', zh: '取消选择', ja: '選択を解除' },
  create: { en: 'Add a node', zh: '添加节点', ja: 'ノードを追加' },
  empty: { en: 'This project has no nodes yet', zh: '此项目还没有节点', ja: 'このプロジェクトにはまだノードがありません' },
  inspect: { en: 'Details', zh: '详情', ja: '詳細' },
  nodes: { en: 'Nodes', zh: '节点', ja: 'ノード' },
  noMatches: { en: 'No node has that name', zh: '没有匹配的节点', ja: '一致するノードはありません' },
  open: { en: 'Open', zh: '打开', ja: '開く' },
  search: { en: 'Search nodes', zh: '搜索节点', ja: 'ノードを検索' },
  /** Followed by the node's name. */
  select: { en: 'Select', zh: '选择', ja: '選択' },
} satisfies TextTree

export const nodeMenuTexts = {
  copy: { en: 'Copy', zh: '复制', ja: 'コピー' },
  delete: { en: 'Delete', zh: '删除', ja: '削除' },
  showInCanvas: { en: 'Show on the canvas', zh: '在画布中显示', ja: 'キャンバスで表示' },
} satisfies TextTree

/** The steps that a script takes on its way to the film. */
export const scriptStepTexts = {
  assets: { en: 'Assets', zh: '资产', ja: 'アセット' },
  prompts: { en: 'Prompts', zh: '提示词', ja: 'プロンプト' },
  script: { en: 'Storyboard', zh: '分镜', ja: '絵コンテ' },
  video: { en: 'Video', zh: '视频', ja: '動画' },
} satisfies TextTree
