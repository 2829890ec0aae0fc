import { FILM_NODE_TITLES } from '#schema/canvas/script-videos/film-nodes'
import type { TextTree } from '../../foundation/texts/text-tree'

/** The group panel, and what is told about groups. */
export const groupTexts = {
  arrange: {
    grid: { en: 'In a grid', zh: '网格', ja: 'グリッド' },
    horizontal: { en: 'In a row', zh: '横向', ja: '横一列' },
    label: { en: 'Arrange', zh: '排列', ja: '並べる' },
    vertical: { en: 'In a column', zh: '纵向', ja: '縦一列' },
  },
  backgroundColor: {
    blue: { en: 'Blue', zh: '蓝色', ja: '青' },
    gray: { en: 'Grey', zh: '灰色', ja: 'グレー' },
    green: { en: 'Green', zh: '绿色', ja: '緑' },
    label: { en: 'Group colour', zh: '分组颜色', ja: 'グループの色' },
    purple: { en: 'Purple', zh: '紫色', ja: '紫' },
    red: { en: 'Red', zh: '红色', ja: '赤' },
    yellow: { en: 'Yellow', zh: '黄色', ja: '黄' },
  },
  connectOutput: { en: 'Connect the group’s videos', zh: '连接分组中的视频', ja: 'グループの動画をつなぐ' },
  createComposition: { en: 'Make a composition', zh: '创建合成', ja: 'コンポジションを作る' },
  defaultTitle: FILM_NODE_TITLES.group,
  deleteGroup: { en: 'Delete the group and its nodes', zh: '删除分组及其节点', ja: 'グループをノードごと削除' },
  deleteSelection: { en: 'Delete the selection', zh: '删除所选节点', ja: '選択したノードを削除' },
  group: { en: 'Group', zh: '编组', ja: 'グループ化' },
  packageDesktopRequired: {
    en: 'Downloads work in the desktop app.',
    zh: '请在桌面应用中下载。',
    ja: 'ダウンロードはデスクトップ版で利用できます。',
  },
  packageDownload: { en: 'Download media', zh: '下载素材', ja: 'メディアを保存' },
  packageDownloadCount: { en: 'Download media ({count})', zh: '下载素材（{count}）', ja: 'メディアを保存（{count}件）' },
  packageEmpty: { en: 'There are no images or videos in this group', zh: '分组中没有图片或视频', ja: 'グループに画像や動画がありません' },
  packageFailed: { en: 'The media couldn’t be downloaded', zh: '素材下载失败', ja: 'メディアを保存できませんでした' },
  packageRequiresGroup: {
    en: 'Group the nodes to download their media',
    zh: '编组后才能下载素材',
    ja: 'グループ化するとメディアを保存できます',
  },
  packageSuccess: { en: 'Files saved: {count}', zh: '已保存 {count} 个文件', ja: '{count}件を保存しました' },
  ungroup: { en: 'Ungroup', zh: '取消编组', ja: 'グループを解除' },
} satisfies TextTree
