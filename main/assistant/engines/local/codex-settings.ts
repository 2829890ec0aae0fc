import { type JsonRecord, readString, toRecord } from '#schema/record-reading'
import { TOOL_CALL_LIMIT_MS } from '#schema/records/production-tools'
import type { AgentConnectOptions } from '../../engine-contract'
import { nameGatewayServer } from './agent-process'

const SUBSCRIPTION_ENDPOINT = 'https://chatgpt.com/backend-api/codex'
const API_ENDPOINT = 'https://api.openai.com/v1/responses'

/** A plugin can bring the studio's whole endpoint along, and the others reach the user's files. */
const SWITCHED_OFF = ['shell_tool', 'unified_exec', 'plugins', 'apps', 'view_image', 'multi_agent', 'goals']

/** A thread in which Codex has the conversation's tools and no others. `config` is the user's own. */
export function threadSettings({ cwd, instructions, mcp }: AgentConnectOptions, config: JsonRecord) {
  const toolNames = mcp.hostManagedTools ?? mcp.readOnlyTools ?? []
  const gateway = {
    enabled: true,
    url: mcp.url,
    http_headers: { Authorization: `Bearer ${mcp.token}` },
    tool_timeout_sec: TOOL_CALL_LIMIT_MS / 1000,
    default_tools_approval_mode: 'auto',
    // The studio asks the user itself where a call needs it.
    tools: Object.fromEntries(toolNames.map((name) => [name, { approval_mode: 'approve' }])),
  }
  const ownServers = Object.keys(toRecord(config.mcp_servers)).map((name) => [name, { enabled: false }] as const)
  return {
    cwd,
    approvalPolicy: 'never',
    sandbox: 'read-only',
    ephemeral: true,
    developerInstructions: instructions,
    config: {
      ...Object.fromEntries(SWITCHED_OFF.map((feature) => [`features.${feature}`, false])),
      web_search: 'disabled',
      mcp_servers: { ...Object.fromEntries(ownServers), [nameGatewayServer()]: gateway },
    },
  }
}

/** The address that Codex will call for its model, without anything secret. */
export function codexNetworkTarget(config: JsonRecord, account: unknown, env = process.env): string | undefined {
  const provider = readString(config, 'model_provider') ?? 'openai'
  const usual =
    toRecord(account).type === 'chatgpt'
      ? (readString(config, 'chatgpt_base_url') ?? SUBSCRIPTION_ENDPOINT)
      : env.OPENAI_BASE_URL || API_ENDPOINT
  const target = readString(toRecord(config.model_providers)[provider], 'base_url') ?? (provider === 'openai' ? usual : '')
  if (!URL.canParse(target)) return undefined
  const { protocol, origin, pathname } = new URL(target)
  return /^https?:$/.test(protocol) ? origin + pathname : undefined
}
