import type { TextTree } from '../../foundation/texts/text-tree'

/** Why two nodes can't be connected, beside the node under the pointer. */
export const connectionTexts = {
  cycle: { en: 'This would make a loop', zh: '会形成循环连接', ja: '接続が循環してしまいます' },
  delete: { en: 'Delete connection', zh: '删除连线', ja: '接続を削除' },
  duplicate: { en: 'Already connected', zh: '已经连接', ja: 'すでに接続されています' },
  invalidDirectorAsset: {
    en: 'A stage takes characters and scenes only',
    zh: '导演台只能连接角色和场景',
    ja: 'ステージにつなげるのはキャラクターとシーンだけです',
  },
  invalidType: { en: 'These nodes can’t be connected', zh: '这两个节点不能连接', ja: 'この2つのノードはつなげません' },
  invalidTypeWithSource: {
    en: '“{source}” can’t be connected to this node',
    zh: '“{source}”不能连接到此节点',
    ja: '「{source}」はこのノードにつなげません',
  },
  missingNode: { en: 'This node can’t be connected', zh: '此节点不能连接', ja: 'このノードはつなげません' },
  self: { en: 'A node can’t be connected to itself', zh: '节点不能连接自己', ja: '自分自身にはつなげません' },
  systemOnly: {
    en: 'This connection is made by the studio',
    zh: '这种连线由系统自动建立',
    ja: 'この接続は自動的に作られます',
  },
} satisfies TextTree

export const frameTexts = {
  connectInput: { en: 'Connect into this node', zh: '连接到此节点', ja: 'このノードへつなぐ' },
  connectOutput: { en: 'Connect from this node', zh: '从此节点连出', ja: 'このノードからつなぐ' },
} satisfies TextTree
