import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { NodeStreamableHTTPServerTransport } from '@modelcontextprotocol/node'
import { expect, onTestFinished, test } from 'vitest'
import { runProgram } from '../platform/programs'
import { createMcpServer } from '../production-tools/create-mcp-server'
import { openTestServices } from '../production-tools/test-tools'

const args = ['--import', 'tsx', join(import.meta.dirname, 'mcp-stdio-bridge.ts')]
const TOKEN = 'a'.repeat(64)

test('the official client reaches the tools through the bridge, and learns when the gateway is gone', async () => {
  const { services } = openTestServices()
  const gateway = createServer((request, response) => {
    if (request.headers.authorization !== `Bearer ${TOKEN}`) return void response.writeHead(403).end()
    const transport = new NodeStreamableHTTPServerTransport({ sessionIdGenerator: undefined })
    void createMcpServer(services)
      .connect(transport)
      .then(() => transport.handleRequest(request, response))
  })
  await once(gateway.listen(0, '127.0.0.1'), 'listening')
  const env = {
    TOVAN_AGENT_GATEWAY_URL: `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/mcp`,
    TOVAN_AGENT_GATEWAY_TOKEN: TOKEN,
  }
  const client = new Client({ name: 'agent', version: '1' })
  onTestFinished(() => client.close())
  await client.connect(new StdioClientTransport({ command: process.execPath, args, env }))
  expect(JSON.stringify(await client.callTool({ name: 'create_project', arguments: { name: '黎明' } }))).toContain('黎明')
  gateway.close()
  await expect(client.listTools()).rejects.toThrow('TovanStudio tool connection unavailable.')
})

test('it sends its token to no other host', async () => {
  const env = { TOVAN_AGENT_GATEWAY_URL: 'http://example.test/mcp', TOVAN_AGENT_GATEWAY_TOKEN: TOKEN }
  expect((await runProgram(process.execPath, args, { env })).code).toBe(1)
})
