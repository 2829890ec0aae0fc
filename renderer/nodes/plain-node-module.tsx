import { getWorkbenchNodeDefinition, type WorkbenchNodeType } from '../workbench/node-types/node-definitions'

/** The card of types that have none of their own: the type's icon in the middle. */
export function createPlainNodeModule(type: WorkbenchNodeType) {
  return function PlainNodeModule() {
    const Icon = getWorkbenchNodeDefinition(type)?.icon
    return (
      <div className="flex h-full items-center justify-center rounded-node bg-card text-fg-faint">
        {Icon && <Icon size={48} className="[stroke-width:1.65]" />}
      </div>
    )
  }
}
