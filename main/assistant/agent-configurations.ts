import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import type { AgentConfiguration, AgentId } from '#schema/records/assistant-engines'
import { agentConfigurationSchema } from '#schema/records/assistant-schemas'
import { createQueue, isMissingFile, replacePrivateFile } from '../platform/private-files'

const MAX_FILE_BYTES = 256_000

const fileSchema = z.strictObject({
  version: z.literal(1),
  agents: z
    .array(agentConfigurationSchema)
    .max(32)
    .refine((agents) => new Set(agents.map(({ id }) => id)).size === agents.length),
})

/** The user's own agents and commands, in one file. One that cannot be read is never written over. */
export class AgentConfigurations {
  readonly #path: string
  readonly #inTurn = createQueue()

  constructor(path: string) {
    this.#path = path
  }

  list(): Promise<AgentConfiguration[]> {
    return this.#inTurn(() => this.#read())
  }

  save(configuration: AgentConfiguration): Promise<void> {
    return this.#replace(configuration.id, [configuration])
  }

  remove(id: AgentId): Promise<void> {
    return this.#replace(id, [])
  }

  async #read(): Promise<AgentConfiguration[]> {
    try {
      const bytes = await readFile(this.#path)
      if (bytes.length > MAX_FILE_BYTES) throw new Error('The file is too large.')
      return fileSchema.parse(JSON.parse(bytes.toString('utf8'))).agents
    } catch (cause) {
      if (isMissingFile(cause)) return []
      throw new Error('AGENT_CONFIG_READ_FAILED', { cause })
    }
  }

  #replace(id: AgentId, replacement: AgentConfiguration[]): Promise<void> {
    return this.#inTurn(async () => {
      const others = (await this.#read()).filter((agent) => agent.id !== id)
      const text = JSON.stringify(fileSchema.parse({ version: 1, agents: [...others, ...replacement] }), null, 2)
      try {
        if (Buffer.byteLength(text) > MAX_FILE_BYTES) throw new Error('The file would be too large.')
        await mkdir(dirname(this.#path), { recursive: true })
        await replacePrivateFile(this.#path, text)
      } catch (cause) {
        throw new Error('AGENT_CONFIG_SAVE_FAILED', { cause })
      }
    })
  }
}
