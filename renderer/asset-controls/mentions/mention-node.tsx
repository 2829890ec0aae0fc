import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { $getNodeByKey, DecoratorNode, type LexicalNode, type NodeKey, type SerializedLexicalNode } from 'lexical'
import type { ReactNode } from 'react'
import { type AssetMentionOption, MENTION_TRIGGER } from '#schema/prompts/mentions/asset-mentions'
import { AssetMentionChip } from './asset-mention-chip'

type SerializedMention = SerializedLexicalNode & { option: AssetMentionOption }

/** A chip in the text. It keeps the option that it was made from, and is passed and deleted as one character. */
export class AssetMentionNode extends DecoratorNode<ReactNode> {
  readonly option: AssetMentionOption

  constructor(option: AssetMentionOption, key?: NodeKey) {
    super(key)
    this.option = option
  }

  static override getType() {
    return 'asset-mention'
  }

  static override clone(node: AssetMentionNode) {
    return new AssetMentionNode(node.option, node.getKey())
  }

  static override importJSON(serialized: SerializedLexicalNode) {
    return new AssetMentionNode((serialized as SerializedMention).option)
  }

  override exportJSON(): SerializedMention {
    return { ...super.exportJSON(), option: this.option }
  }

  override createDOM() {
    return document.createElement('span')
  }

  override updateDOM() {
    return false
  }

  /** A blank after the trigger would make it no mention when the text is read again. */
  override getTextContent() {
    return MENTION_TRIGGER + this.option.label.trim()
  }

  override isKeyboardSelectable() {
    return false
  }

  override decorate() {
    return <RemovableChip option={this.option} nodeKey={this.getKey()} />
  }
}

export const $isAssetMentionNode = (node: LexicalNode | null | undefined): node is AssetMentionNode => node instanceof AssetMentionNode

function RemovableChip({ option, nodeKey }: { option: AssetMentionOption; nodeKey: NodeKey }) {
  const [editor] = useLexicalComposerContext()
  function remove() {
    if (!editor.isEditable()) return
    editor.update(() => $getNodeByKey(nodeKey)?.remove(), { discrete: true })
    editor.focus()
  }
  return <AssetMentionChip option={option} onRemove={remove} />
}
