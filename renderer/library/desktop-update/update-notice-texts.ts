/*
 * Holds the texts for the notices about an update, in English, Chinese and Japanese. The keys
 * under `updateNoticeTexts` are the values of `UpdateNotice`, from which the indicator builds its
 * text key, so both must be renamed together; `{version}` and `{percent}` are filled in there.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const updateNoticeTexts = {
  available: { en: 'Version {version} is available', zh: '新版本 {version} 可用', ja: 'バージョン{version}を利用できます' },
  downloading: {
    en: 'Downloading version {version}: {percent} %',
    zh: '正在下载 {version}：{percent}%',
    ja: 'バージョン{version}をダウンロード中：{percent}%',
  },
  failed: { en: 'The update needs your attention', zh: '更新遇到问题', ja: 'アップデートで問題が起きました' },
  installing: { en: 'Installing version {version}', zh: '正在安装 {version}', ja: 'バージョン{version}をインストール中' },
  preparing: { en: 'Checking for updates', zh: '正在检查更新', ja: 'アップデートを確認中' },
  ready: { en: 'Version {version} is ready to install', zh: '{version} 已可安装', ja: 'バージョン{version}をインストールできます' },
} satisfies TextTree

export const clientUpdateTitle = { en: 'Update', zh: '软件更新', ja: 'アップデート' }
