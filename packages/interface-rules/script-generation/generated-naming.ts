export interface ScriptNamingInput {
  generatedTitle: string
  fallbackNodeTitle: string
  isFirstGeneratedScript: boolean
  projectName: string
  defaultProjectName: string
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
    projectName: isAutomaticNumberedName(projectName, input.defaultProjectName) ? scriptNodeTitle : undefined,
    worldName: input.worldCreatedForScript && isWorldUnnamed ? formatWorldName(scriptNodeTitle) : undefined,
  }
}

/** "Untitled project 2" of "Untitled project", and "Text2" of "Text". */
export function isAutomaticNumberedName(givenName: string, givenBase: string): boolean {
  const name = givenName.normalize('NFKC').trim()
  const base = givenBase.normalize('NFKC').trim()
  return name.startsWith(base) && /^ ?\d*$/.test(name.slice(base.length))
}
