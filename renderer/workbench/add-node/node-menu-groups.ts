import {
  getWorkbenchNodeDefinition,
  getWorkbenchNodeMenuGroupId,
  getWorkbenchNodeMenuOrder,
  WORKBENCH_NODE_MENU_GROUPS,
  type WorkbenchNodeMenuGroupId,
} from '../node-types/node-definitions'

/** What the menus read of a module definition. They hand the whole definition back. */
export interface NodeMenuModule {
  type: string
  title: string
  description?: string | undefined
}

export interface NodeMenuGroup<Module> {
  id: WorkbenchNodeMenuGroupId
  optional: boolean
  modules: Module[]
}

/** The node types to choose from, under their headings. Sections without a type are left out. */
export function buildNodeMenuGroups<Module extends NodeMenuModule>(modules: readonly Module[]): NodeMenuGroup<Module>[] {
  const shown = modules
    .filter(({ type }) => getWorkbenchNodeDefinition(type)?.showInPicker !== false)
    .toSorted((first, second) => getWorkbenchNodeMenuOrder(first.type) - getWorkbenchNodeMenuOrder(second.type))
  return WORKBENCH_NODE_MENU_GROUPS.map((group) => ({
    ...group,
    modules: shown.filter(({ type }) => getWorkbenchNodeMenuGroupId(type) === group.id),
  })).filter((group) => group.modules.length > 0)
}
