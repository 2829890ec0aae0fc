import { WORKBENCH_NODE_DEFINITIONS, type WorkbenchNodeType } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCard, CanvasNodeCenterIcon } from '../cards/canvas-node-card'

/** The card of types that have none of their own: the type's icon in the middle. */
export function createPlainModule(type: WorkbenchNodeType) {
  return function PlainModule() {
    return (
      <CanvasNodeCard className="items-center justify-center">
        <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS[type].icon} />
      </CanvasNodeCard>
    )
  }
}
