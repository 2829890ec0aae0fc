/*
 * Holds the words of the shortcut panel, which reads them under "canvas.shortcuts". `rows` says
 * what a shortcut does and `keys` what the user presses or moves; the other entries are headings,
 * the hint and the name of the whole panel.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The labels of rows in the same column must differ in every language, because ShortcutColumn uses
 * them as React keys. `wheel` and `wheelPan` read alike but belong to different gestures: the
 * first stands beside `modifierZoom` for zooming, the second alone for moving the canvas, so
 * either can be reworded without touching the other.
 */
export const shortcutTexts = {
  creation: { en: 'Create', zh: '创建', ja: '作成' },
  holdAnyKey: { en: 'Hold any of these keys', zh: '按住任意一个键', ja: 'いずれかのキーを押している間' },
  keys: {
    /** The other tool selects what one drags over. */
    blankDrag: { en: 'Drag with the hand tool', zh: '用抓手工具拖动', ja: '手のひらツールでドラッグ' },
    blankMenu: { en: 'Right-click', zh: '右键点击', ja: '右クリック' },
    modifierZoom: { en: '⌘ / Ctrl', zh: '⌘ / Ctrl', ja: '⌘ / Ctrl' },
    nodeDrag: { en: 'Drag', zh: '拖动', ja: 'ドラッグ' },
    pinch: { en: 'Pinch', zh: '双指捏合', ja: 'ピンチ' },
    wheel: { en: 'Scroll', zh: '滚轮', ja: 'スクロール' },
    wheelPan: { en: 'Scroll', zh: '滚轮', ja: 'スクロール' },
  },
  label: { en: 'Keyboard shortcuts and gestures', zh: '快捷键与手势', ja: 'ショートカットとジェスチャ' },
  navigation: { en: 'Get around', zh: '操作', ja: '操作' },
  other: { en: 'Edit', zh: '编辑', ja: '編集' },
  rows: {
    connect: { en: 'Connect', zh: '连接节点', ja: 'ノードをつなぐ' },
    contextMenu: { en: 'Open the menu', zh: '打开菜单', ja: 'メニューを開く' },
    copy: { en: 'Copy', zh: '复制', ja: 'コピー' },
    delete: { en: 'Delete', zh: '删除', ja: '削除' },
    fit: { en: 'Show everything', zh: '显示全部', ja: '全体を表示' },
    groupToggle: { en: 'Group, ungroup', zh: '编组或取消编组', ja: 'グループ化・解除' },
    moveNode: { en: 'Move a node', zh: '移动节点', ja: 'ノードを移動' },
    nextNode: { en: 'Next node', zh: '转到旁边的节点', ja: '隣のノードへ' },
    pan: { en: 'Move the canvas', zh: '移动画布', ja: 'キャンバスを移動' },
    paste: { en: 'Paste', zh: '粘贴', ja: '貼り付け' },
    redo: { en: 'Redo', zh: '重做', ja: 'やり直す' },
    stepNode: { en: 'Nudge', zh: '微调位置', ja: '少しずつ動かす' },
    temporaryToolSwitch: { en: 'Switch tools for a moment', zh: '临时切换工具', ja: '一時的にツールを切り替える' },
    undo: { en: 'Undo', zh: '撤销', ja: '元に戻す' },
    wheelZoom: { en: 'Zoom', zh: '缩放画布', ja: 'ズーム' },
    zoomIn: { en: 'Zoom in', zh: '放大', ja: '拡大' },
    zoomOut: { en: 'Zoom out', zh: '缩小', ja: '縮小' },
  },
  zoom: { en: 'Zoom', zh: '缩放', ja: 'ズーム' },
} satisfies TextTree
