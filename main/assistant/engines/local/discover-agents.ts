import { AGENT_PRESETS, type AgentConfiguration, isCustomAgentId, type LocalAgentInfo } from '#schema/records/assistant-engines'
import { type AgentSearchOptions, agentSearchPaths } from '../../../platform/programs'
import { resolveAgentCommand } from './agent-command'

/** With what stays in the main process. */
export interface DiscoveredAgent extends LocalAgentInfo {
  executable?: string
  args?: string[]
  /** Put into the agent's PATH. */
  pathDirectories?: string[]
}

interface Candidate extends Pick<LocalAgentInfo, 'id' | 'name' | 'transport'> {
  command: string
  args: readonly string[]
}

/** They can use the studio through its endpoint, but offer no way of being driven by it. */
const UNDRIVEN: DiscoveredAgent[] = (['workbuddy', 'doubao'] as const).map((id) => ({
  id,
  installed: false,
  transport: 'unavailable',
  availability: 'unsupported',
}))

/** Looks afresh at each call and starts nothing, so an agent that was installed meanwhile is found without a restart. */
export async function discoverAgents({
  configurations = [],
  ...search
}: AgentSearchOptions & { configurations?: readonly AgentConfiguration[] } = {}): Promise<DiscoveredAgent[]> {
  const { platform = process.platform } = search
  const pathDirectories = await agentSearchPaths(search)
  const configurationOf = (wanted: string) => configurations.find(({ id }) => id === wanted)
  const candidates: Candidate[] = [
    ...AGENT_PRESETS.map((preset) => ({ ...preset, ...configurationOf(preset.id) })),
    ...configurations.filter(({ id }) => isCustomAgentId(id)).map((custom) => ({ ...custom, transport: 'acp' as const })),
  ]

  const found = candidates.map(async ({ command, args, ...agent }): Promise<DiscoveredAgent> => {
    const directories = agent.id === 'codex' && platform === 'darwin' ? withBundlesFirst(pathDirectories) : pathDirectories
    const resolved = await resolveAgentCommand(command, args, directories, platform)
    const known = { ...agent, ...resolved, pathDirectories, configured: configurationOf(agent.id) !== undefined }
    if (resolved.installed) return { ...known, availability: resolved.executable ? 'available' : 'unsupported' }
    const lacksAdapter = agent.id === 'claude' && (await resolveAgentCommand('claude', [], directories, platform)).installed
    return { ...known, installed: lacksAdapter, availability: lacksAdapter ? 'adapter_required' : 'not_installed' }
  })
  return [...(await Promise.all(found)), ...UNDRIVEN]
}

/** The copy inside an application is updated with it, and so usually the newest. */
function withBundlesFirst(directories: readonly string[]): string[] {
  return [...new Set([...directories.filter((folder) => folder.endsWith('.app/Contents/Resources')), ...directories])]
}
