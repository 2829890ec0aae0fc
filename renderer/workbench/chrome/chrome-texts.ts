/*
 * Holds the wording of the canvas controls, of the tidy-up questions and of the notice about nodes
 * out of sight, in English, Chinese and Japanese. Components read these texts by dotted path, such
 * as "canvas.toolbar.projects" in the project's breadcrumb, so a key renamed here must be renamed
 * in those paths too. `satisfies` checks the shape of each tree while its exact keys stay known to
 * the type checker.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/** The labels of the toolbar and of the controls in the corners of the canvas. */
export const toolbarTexts = {
  disableSnapToGrid: { en: 'Turn snapping off', zh: '关闭吸附', ja: '吸着をオフにする' },
  enableSnapToGrid: { en: 'Turn snapping on', zh: '开启吸附', ja: '吸着をオンにする' },
  hideMinimap: { en: 'Hide minimap', zh: '隐藏小地图', ja: 'ミニマップを隠す' },
  minimapNavigate: { en: 'Minimap', zh: '小地图', ja: 'ミニマップ' },
  noActiveWorld: { en: 'No World', zh: '未选择世界', ja: 'ワールドなし' },
  openTools: { en: 'Add a node', zh: '添加节点', ja: 'ノードを追加' },
  panTool: { en: 'Move the canvas', zh: '移动画布', ja: 'キャンバスを移動' },
  projects: { en: 'Projects', zh: '项目', ja: 'プロジェクト' },
  redo: { en: 'Redo', zh: '重做', ja: 'やり直す' },
  selectTool: { en: 'Select', zh: '选择', ja: '選択' },
  /** Between two ways to do the same. */
  shortcutAlternative: { en: 'or', zh: '或', ja: 'または' },
  shortcuts: { en: 'Shortcuts', zh: '快捷键', ja: 'ショートカット' },
  showMinimap: { en: 'Show minimap', zh: '显示小地图', ja: 'ミニマップを表示' },
  smartArrange: { en: 'Tidy up', zh: '智能整理', ja: '自動で整列' },
  toolToggle: { en: 'Tool', zh: '工具', ja: 'ツール' },
  undo: { en: 'Undo', zh: '撤销', ja: '元に戻す' },
  worldAssets: { en: 'World', zh: '世界', ja: 'ワールド' },
  zoom: { en: 'Zoom', zh: '缩放', ja: 'ズーム' },
} satisfies TextTree

/**
 * The dialog builds the key of its heading from its scope and "Title", so a search for the whole
 * path of canvasTitle or selectionTitle finds no use. Each translation of the description must
 * keep {count}, which is filled with the number of nodes: for 12, the English one begins with
 * "Nodes that move: 12."
 */
export const smartLayoutTexts = {
  confirm: {
    action: { en: 'Tidy up', zh: '开始整理', ja: '整列する' },
    canvasTitle: { en: 'Tidy up the canvas?', zh: '整理画布？', ja: 'キャンバスを整列しますか？' },
    description: {
      en: 'Nodes that move: {count}. You can look at the result before you keep it.',
      zh: '将重新排列 {count} 个节点。可先查看效果，再决定是否保留。',
      ja: '{count}個のノードを並べ替えます。結果を見てから残すかどうか選べます。',
    },
    selectionTitle: { en: 'Tidy up the selection?', zh: '整理所选节点？', ja: '選択したノードを整列しますか？' },
  },
  decision: {
    discard: { en: 'Put back', zh: '还原', ja: '元に戻す' },
    keep: { en: 'Keep', zh: '保留', ja: 'このまま使う' },
    message: { en: 'Keep this layout?', zh: '保留新的布局？', ja: 'この配置を残しますか？' },
  },
  selectionAction: { en: 'Tidy up', zh: '智能整理', ja: '自動で整列' },
} satisfies TextTree

/** Shown when none of the nodes is on the screen. */
export const viewportRecoveryTexts = {
  action: { en: 'Show everything', zh: '显示全部', ja: '全体を表示' },
  message: { en: 'All nodes are out of sight', zh: '所有节点都在视野之外', ja: 'ノードはすべて画面の外にあります' },
} satisfies TextTree
