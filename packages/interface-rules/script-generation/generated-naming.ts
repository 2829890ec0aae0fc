import { DEFAULT_PROJECT_NAMES, isAutomaticNumberedName, isDefaultName } from '#schema/default-names'

export interface ScriptNamingInput {
  generatedTitle: string
  fallbackNodeTitle: string
  isFirstGeneratedScript: boolean
  projectName: string
  worldName: string
  automaticWorldNameBase: string
  /** The world was made when this script node asked for one. */
  worldCreatedForScript: boolean
  formatWorldName: (title: string) => string
}

export interface ScriptNaming {
  scriptNodeTitle: string
  projectName?: string | undefined
  worldName?: string | undefined
}

/** A project's first script names the project and its own world, unless the user has named them. */
export function resolveScriptGeneratedNaming(input: ScriptNamingInput): ScriptNaming {
  const { projectName, worldName, formatWorldName } = input
  const scriptNodeTitle = input.generatedTitle.trim() || input.fallbackNodeTitle
  if (!input.isFirstGeneratedScript || !scriptNodeTitle) return { scriptNodeTitle }
  const isWorldUnnamed = [input.automaticWorldNameBase, formatWorldName(projectName)].some((base) =>
    isAutomaticNumberedName(worldName, base),
  )
  return {
    scriptNodeTitle,
    projectName: isDefaultName(projectName, DEFAULT_PROJECT_NAMES) ? scriptNodeTitle : undefined,
    worldName: input.worldCreatedForScript && isWorldUnnamed ? formatWorldName(scriptNodeTitle) : undefined,
  }
}
