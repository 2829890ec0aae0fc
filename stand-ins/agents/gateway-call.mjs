import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'

/** Calls one tool of the studio as an agent would, and answers the result's text. */
export async function callGateway(url, headers, name) {
  const client = new Client({ name: 'scripted-agent', version: '1.0.0' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  const { content } = await client.callTool({ name, arguments: {} })
  await client.close()
  return content[0].text
}
