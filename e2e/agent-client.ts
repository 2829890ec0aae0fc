import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { onTestFinished } from 'vitest'
import { readString } from '#schema/record-reading'

/** Has a studio serve its tools, on a port that is free. */
export async function endpointEnvironment(): Promise<Record<string, string>> {
  const probe = createServer()
  await once(probe.listen(0, '127.0.0.1'), 'listening')
  const { port } = probe.address() as AddressInfo
  await once(probe.close(), 'close')
  return { TOVAN_MCP_ENABLED: '1', TOVAN_MCP_PORT: String(port) }
}

/** A film takes longer than a minute on a busy machine. */
const EXPORTING = { timeout: 180_000 }

/** An outside agent, on the official client. It answers a tool's parsed result, and fails with its error. */
export async function connectAgent({ url, headers }: { url: string; headers: Record<string, string> }) {
  const client = new Client({ name: 'Film agent', version: '1.0.0' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  onTestFinished(() => client.close())
  return async (name: string, args: object = {}): Promise<ReturnType<typeof JSON.parse>> => {
    const { content, isError } = await client.callTool({ name, arguments: { ...args } }, EXPORTING)
    const text = readString(content[0], 'text')!
    if (isError) throw new Error(text)
    return JSON.parse(text)
  }
}
