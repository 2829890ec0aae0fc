import { fingerprint } from '../../db'
import type { ToolDefinition } from '../engine-contract'

export const STUDIO_TOOL_GROUPS = ['context', 'story', 'assets', 'generation', 'review', 'delivery'] as const
export type StudioToolGroup = (typeof STUDIO_TOOL_GROUPS)[number]

/** Offered at every step, and paid for at every step: only what the instructions ask for before any production. */
const foundation: ReadonlySet<string> = new Set(['get_generation_capabilities'])

const GROUP_PATTERNS: [StudioToolGroup, RegExp][] = [
  ['delivery', /composition|compose_video|export_/],
  ['review', /review|frame|media_version|director_stage/],
  ['generation', /generation|generate_image|generate_video|image_edit|optimize_video/],
  ['assets', /world|character|scene|prop|asset/],
  ['story', /script|episode|shot|skill/],
]

function toolGroup(name: string): StudioToolGroup {
  return GROUP_PATTERNS.find(([, pattern]) => pattern.test(name))?.[0] ?? 'context'
}

/** The words of a document that look like the names of tools. */
export function guideToolNames(text: string): string[] {
  return text.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? []
}

/** Which of a conversation's tools the model is shown. It grants nothing: every one of them can be called. */
export class StudioToolDiscovery {
  readonly version: string
  readonly #definitions: readonly ToolDefinition[]
  readonly #activeGroups = new Set<StudioToolGroup>(['context'])
  readonly #activeNames = new Set<string>()

  constructor(definitions: readonly ToolDefinition[]) {
    this.#definitions = definitions
    this.version = fingerprint(definitions.map(({ name, inputSchema }) => [name, inputSchema]))
  }

  discover(groups: readonly StudioToolGroup[] = [], query = '') {
    const matches = this.#search(query)
    for (const group of groups) this.#activeGroups.add(group)
    this.activate(matches.map(({ name }) => name))
    return {
      version: this.version,
      groups: STUDIO_TOOL_GROUPS.map((group) => ({
        group,
        count: this.#definitions.filter(({ name }) => toolGroup(name) === group).length,
      })),
      tools: this.#definitions
        .filter((tool) => groups.includes(toolGroup(tool.name)) || matches.includes(tool))
        .map(({ name, description }) => ({ name, group: toolGroup(name), description })),
      instructions:
        'The selected groups and matching tools become available on the next model step. Exact tool-name queries activate only that tool. Discovery does not grant permissions. External agents retain the full advertised registry.',
    }
  }

  activate(names: Iterable<string>): void {
    for (const name of names) this.#activeNames.add(name)
  }

  /** What to offer at the next step, in the order of the listing. */
  names(): string[] {
    return this.#definitions
      .map(({ name }) => name)
      .filter((name) => foundation.has(name) || this.#activeNames.has(name) || this.#activeGroups.has(toolGroup(name)))
  }

  #search(query: string): ToolDefinition[] {
    const exact = this.#definitions.filter(({ name }) => name === query.trim())
    if (exact.length > 0 || !query) return exact
    return this.#definitions.filter(({ name, description = '' }) => `${name} ${description}`.toLowerCase().includes(query.toLowerCase()))
  }
}
