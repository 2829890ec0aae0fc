// A program of its own, for agents that speak MCP only over their standard streams: it relays each line to a conversation's gateway.
import { request } from 'node:http'
import { createInterface } from 'node:readline'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { TOOL_CALL_LIMIT_MS } from '#schema/records/production-tools'

const MAX_IN_FLIGHT = 8
const MAX_CHARACTERS = 1_000_000
const HEARTBEAT_MS = 15_000
const HEARTBEAT = { jsonrpc: '2.0', id: 'tovan-health', method: 'ping' }

const gateway = new URL(process.env.TOVAN_AGENT_GATEWAY_URL ?? 'about:blank')
const token = process.env.TOVAN_AGENT_GATEWAY_TOKEN ?? ''
const isGateway = gateway.protocol === 'http:' && gateway.hostname === '127.0.0.1' && gateway.pathname === '/mcp'
if (!isGateway || !/^[0-9a-f]{64}$/.test(token)) process.exit(1)
delete process.env.TOVAN_AGENT_GATEWAY_TOKEN

let inFlight = 0

process.stdout.on('error', () => process.exit(0))
createInterface({ input: process.stdin, crlfDelay: Infinity })
  .on('line', (line) => void takeLine(line))
  .on('close', () => process.exit(0))
setInterval(() => void endWithGateway(), HEARTBEAT_MS).unref()

async function takeLine(line: string): Promise<void> {
  if (line.length > MAX_CHARACTERS) process.exit(1)
  const message = parse(line)
  if (message === null) return write({ jsonrpc: '2.0', id: null, error: { code: -32700, message: 'Invalid JSON.' } })
  if (!isRecord(message) || message.jsonrpc !== '2.0' || typeof message.method !== 'string') return
  const exchange = inFlight < MAX_IN_FLIGHT ? await post(message) : undefined
  if (!Object.hasOwn(message, 'id')) return
  const answer = exchange?.messages.find(({ id }) => id === message.id)
  write(answer ?? { jsonrpc: '2.0', id: message.id, error: { code: -32603, message: 'TovanStudio tool connection unavailable.' } })
}

async function endWithGateway(): Promise<void> {
  if (inFlight >= MAX_IN_FLIGHT) return
  const exchange = await post(HEARTBEAT)
  if (!exchange || exchange.status === 403) process.exit(0)
}

interface Exchange {
  status?: number
  messages: JsonRecord[]
}

/** Nothing when the exchange fails. What the gateway tells of a call's progress is passed on at once. */
function post(message: JsonRecord): Promise<Exchange | undefined> {
  const json = JSON.stringify(message)
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
    'content-length': Buffer.byteLength(json),
  }
  inFlight += 1
  return new Promise<Exchange | undefined>((resolve) => {
    const exchange = request(gateway, { method: 'POST', headers, timeout: TOOL_CALL_LIMIT_MS, agent: false }, (response) => {
      let characters = 0
      const messages: JsonRecord[] = []
      response.setEncoding('utf8').on('data', (chunk: string) => {
        characters += chunk.length
        if (characters <= MAX_CHARACTERS) return
        resolve(undefined)
        exchange.destroy()
      })
      // An event stream, with each message on a line of its own.
      createInterface({ input: response, crlfDelay: Infinity })
        .on('line', (line) => {
          const received = line.startsWith('data:') ? parse(line.slice('data:'.length)) : undefined
          if (!isRecord(received) || received.jsonrpc !== '2.0') return
          if (typeof received.method === 'string') write(received)
          else messages.push(received)
        })
        .on('close', () => resolve({ status: response.statusCode, messages }))
      response.on('error', () => resolve(undefined))
    })
    exchange.on('timeout', () => exchange.destroy())
    exchange.on('error', () => resolve(undefined))
    exchange.end(json)
  }).finally(() => (inFlight -= 1))
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

function write(message: JsonRecord): void {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}
