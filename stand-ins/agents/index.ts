import { join } from 'node:path'
import type { AgentConfiguration } from '#schema/records/assistant-engines'

/** Configurations that start scripted agents in place of installed ones. Each script tells what its flags and requests do. */
export const scriptedAcpAgent = (...flags: string[]) => configure('custom:scripted', 'acp-agent.mjs', flags)
export const scriptedCodex = (...flags: string[]) => configure('codex', 'codex-app-server.mjs', flags)

function configure(id: AgentConfiguration['id'], script: string, flags: string[]): AgentConfiguration {
  return { id, name: 'Scripted agent', command: process.execPath, args: [join(import.meta.dirname, script), ...flags] }
}
