import { collectBy } from './collect-by'
import { type LayoutBlock, moveItems } from './layout-block'
import { ALIGNED_WORKFLOW_GAP } from './smart-layout-gaps'

/** Productions that share references become one block, which stands where the first of them stood. */
export function groupAlignedWorkflowBlocks(blocks: readonly LayoutBlock[]): LayoutBlock[] {
  const aligned = collectBy(blocks, (block) => block.alignmentGroupId ?? block)
  return [...aligned.values()].map((members) => (members.length > 1 ? createAlignedWorkflowBlock(members) : members[0]!))
}

/** Below each other, with their scripts on one vertical line. */
function createAlignedWorkflowBlock(blocks: readonly LayoutBlock[]): LayoutBlock {
  const scriptAnchorX = Math.max(...blocks.map((block) => block.scriptAnchorX ?? 0))
  let [width, height] = [0, -ALIGNED_WORKFLOW_GAP]
  const items = blocks.flatMap((block) => {
    const x = scriptAnchorX - (block.scriptAnchorX ?? scriptAnchorX)
    const y = height + ALIGNED_WORKFLOW_GAP
    width = Math.max(width, x + block.width)
    height = y + block.height
    return moveItems(block.items, x, y)
  })
  return { items, width, height, scriptAnchorX }
}
