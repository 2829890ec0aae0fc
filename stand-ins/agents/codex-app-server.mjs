// An app-server that does what the last line of a request says: "call TOOL", "talk", "hang", "garble", "overspend".
// Anything else is answered with what the server was given, as JSON. Flags: --signed-out.
import { createInterface } from 'node:readline'
import { callGateway } from './gateway-call.mjs'

const threadId = 'scripted-thread'
const send = (message) => console.log(JSON.stringify(message))
const notify = (method, params) => send({ method, params: { threadId, ...params } })
const say = (id, text) => notify('item/completed', { item: { type: 'agentMessage', id, text } })
let thread
let onAnswer

async function takeTurn(input) {
  const [order, tool] = input[0].text.split('\n').at(-1).split(' ')
  notify('turn/started')
  notify('item/completed', { item: { type: 'userMessage', content: input } })
  if (order === 'hang') return say('pid', String(process.pid))
  if (order === 'garble') return console.log('not JSON')
  if (order === 'overspend') {
    notify('error', { error: { codexErrorInfo: 'usageLimitExceeded' }, willRetry: true })
    return notify('turn/completed', { turn: { status: 'failed' } })
  }
  if (order === 'call') {
    const gateway = Object.values(thread.config.mcp_servers).find(({ enabled }) => enabled)
    notify('item/started', { item: { type: 'mcpToolCall', tool } })
    say('result', await callGateway(gateway.url, gateway.http_headers, tool))
  } else if (order === 'talk') {
    for (const delta of ['May ', 'I?']) notify('item/agentMessage/delta', { itemId: 'question', delta })
    say('question', 'May I?')
    notify('item/agentMessage/delta', { threadId: 'another', itemId: 'other', delta: 'Not for you.' })
    send({ id: 1, method: 'item/commandExecution/requestApproval', params: { threadId } })
    say('answer', (await new Promise((resolve) => (onAnswer = resolve))).decision)
  } else {
    say('given', JSON.stringify({ thread, parts: input.length, proxy: process.env.HTTPS_PROXY }))
  }
  notify('turn/completed', { turn: { status: 'completed' } })
}

const ANSWERS = {
  'account/read': { account: process.argv.includes('--signed-out') ? null : { type: 'apiKey' }, requiresOpenaiAuth: true },
  'config/read': {
    config: {
      model_provider: 'own',
      model_providers: { own: { base_url: 'https://user:secret@models.example/v1?key=secret' } },
      mcp_servers: { files: { command: 'files' } },
    },
  },
  'thread/start': { thread: { id: threadId } },
}

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params, result } = JSON.parse(line)
  if (!method) onAnswer(result)
  else if (id !== undefined) send({ id, result: ANSWERS[method] ?? {} })
  if (method === 'thread/start') thread = params
  if (method === 'turn/start') void takeTurn(params.input)
}
