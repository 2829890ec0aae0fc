import { Client } from '@modelcontextprotocol/client'
import { InMemoryTransport, type McpServer } from '@modelcontextprotocol/server'

/** A client of that server without a network. A tool runs in the asynchronous context of its call. Closing the client closes both. */
export async function connectInProcess(server: McpServer, clientName: string): Promise<Client> {
  const [clientSide, serverSide] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: clientName, version: '1.0.0' })
  await server.connect(serverSide)
  await client.connect(clientSide)
  return client
}
