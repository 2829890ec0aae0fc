/*
 * Connects the client-protocol and Codex adapters to scripted agents, and checks what the agent
 * receives, what comes back and which error code a failure gives. Most tests go through connect,
 * which discovers the agent, opens a session and returns ask to run one turn and collect its text.
 * Prompts such as "hang", "refuse" or "exit" are cues that the scripted agent acts on. The first
 * group runs for both kinds, the later ones cover what is particular to each.
 */
import { tmpdir } from 'node:os'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { AgentConfiguration } from '#schema/records/assistant-engines'
import { scriptedAcpAgent, scriptedCodex } from '../../../../stand-ins/agents'
import type { AgentConnectOptions, AssistantMediaPart } from '../../engine-contract'
import { openTestRuntime, WAIT } from '../../test-runtime'
import { acpAdapter, codexAdapter, discoverAgents, probeAcpAgent } from '..'

/**
 * The empty list stands after the spread, so it wins over any directories in the options.
 */
const find: typeof discoverAgents = (options) => discoverAgents({ ...options, directories: [] })
const discover = async (agent: AgentConfiguration) => (await find({ configurations: [agent] })).find(({ id }) => id === agent.id)!
const part = (type: AssistantMediaPart['type'], data = 'AAAA') => ({ type, mediaType: `${type}/x`, data, source: 'hash' })

/**
 * A given key replaces its default whole: a test that passes mcp has to supply url and token as
 * well.
 */
function connectOptions(given?: Partial<AgentConnectOptions>): AgentConnectOptions {
  return {
    cwd: tmpdir(),
    instructions: 'Direct.',
    mcp: { url: 'http://127.0.0.1:1/mcp', token: 'gateway-token', hostManagedTools: ['get_world'] },
    signal: new AbortController().signal,
    onEvent: () => {},
    requestPermission: async () => false,
    ...given,
  }
}

async function connect(agent: AgentConfiguration, given?: Partial<AgentConnectOptions>) {
  const said: string[] = []
  // A test that passes its own onEvent replaces this collector, and ask then resolves to an empty
  // string.
  const options = connectOptions({ onEvent: (event) => event.type === 'text' && said.push(event.text), ...given })
  const session = await (agent.id === 'codex' ? codexAdapter : acpAdapter).connect(await discover(agent), options)
  onTestFinished(() => session.close())
  // Taking everything out of said keeps one answer from running into the next. A turn that rejects
  // skips this step, so text it had already sent would lead the following answer.
  const ask = (prompt: string, media?: AssistantMediaPart[], signal = options.signal) =>
    session.send(prompt, signal, media).then(() => said.splice(0).join(''))
  return { ask, said }
}

describe.each([
  { name: 'an agent of the client protocol', scripted: scriptedAcpAgent },
  { name: 'Codex', scripted: scriptedCodex },
])('$name', ({ scripted }) => {
  test("reaches the conversation's tools through the gateway", async () => {
    const { runtime, request, ended, receipts, projectId } = await openTestRuntime({
      engines: { discoverAgents: find, acpAdapter, codexAdapter, network: async () => undefined },
    })
    await runtime.saveConfiguration(scripted())
    await request({ engine: scripted().id, prompt: 'call get_project_context' })
    // The request's text doesn't hold the project's id, so the agent can only have it from the
    // tool's result.
    expect((await ended()).messages.at(-1)?.text).toContain(projectId)
    expect(receipts()).toMatchObject([{ tool: 'get_project_context', status: 'returned' }])
  })

  test('is refused sound and a second turn, and a stop ends its process', async () => {
    const { ask, said } = await connect(scripted())
    await expect(ask('Listen', [part('audio')])).rejects.toThrow('AGENT_INPUT_UNSUPPORTED')
    const stop = new AbortController()
    const turn = ask('hang', [], stop.signal)
    // The agent says its process id as its first text. It is read from said, because the turn
    // itself doesn't end before the stop.
    const pid = Number(await vi.waitUntil(() => said[0], WAIT))
    await expect(ask('Another')).rejects.toThrow('AGENT_BUSY')
    stop.abort()
    await expect(turn).rejects.toThrow('AGENT_DISCONNECTED')
    // Signal 0 only asks whether the process exists, and throws once it is gone. Ending takes a
    // moment, hence the repeated try.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), WAIT)
    await expect(ask('Still there?')).rejects.toThrow('AGENT_DISCONNECTED')
  })

  test('needs its own sign-in', async () => {
    await expect(connect(scripted('--signed-out'))).rejects.toThrow('AGENT_AUTH_REQUIRED')
  })
})

describe('the client protocol', () => {
  test('gives the instructions until a turn has ended well, and never a secret that spends outside the budget', async () => {
    // Set before connecting, so that they are in this process's environment when the agent is
    // launched.
    vi.stubEnv('TOVAN_MCP_TOKEN', 'opens-everything')
    vi.stubEnv('KIE_API_KEY', 'pays-for-videos')
    onTestFinished(() => void vi.unstubAllEnvs())
    const stdio = { command: 'node', args: ['bridge.js'], env: [] }
    const { ask } = await connect(scriptedAcpAgent('--stdio'), {
      mcp: { url: '', token: '', stdio },
      network: { noProxy: '<local>;intranet' },
    })
    // This turn fails, so the instructions are still owed: "One" carries them, and after its
    // success "Two" goes out alone.
    await expect(ask('refuse')).rejects.toThrow('AGENT_TURN_FAILED')
    const given = JSON.parse(await ask('One', [part('image')]))
    expect(given).toMatchObject({ prompt: [{ text: 'Direct.\n\nUser request:\nOne' }, { type: 'image', data: 'AAAA' }], server: stdio })
    // An exact comparison, so a reported secret would fail it. The rules "<local>;intranet" have
    // become loopback names and intranet, separated by commas.
    expect(given.env).toEqual({ NO_PROXY: 'localhost,127.0.0.1,::1,intranet' })
    expect(JSON.parse(await ask('Two')).prompt).toMatchObject([{ text: 'Two' }])
    await expect(ask('exit')).rejects.toThrow('AGENT_DISCONNECTED')
  })

  test('allows only once, and only what the user allows', async () => {
    // One yes, then one no. The two turns are awaited in order, so the first gets allow_once and
    // the second cancelled.
    const requestPermission = vi.fn().mockResolvedValueOnce(true).mockResolvedValueOnce(false)
    const { ask } = await connect(scriptedAcpAgent(), { requestPermission })
    expect([await ask('ask'), await ask('ask')]).toEqual(['allow_once', 'cancelled'])
    expect(requestPermission).toHaveBeenCalledWith({ title: 'Read notes.txt', details: expect.stringContaining('"path": "notes.txt"') })
  })

  test('an answer that was cut is no success', async () => {
    // What the listener throws has to surface as the turn's own error instead of being swallowed.
    const onEvent = () => {
      throw new Error('AGENT_OUTPUT_LIMIT')
    }
    await expect((await connect(scriptedAcpAgent(), { onEvent })).ask('Say much')).rejects.toThrow('AGENT_OUTPUT_LIMIT')
  })

  test('a probe tells who answers, or why nobody does', async () => {
    const agent = await discover(scriptedAcpAgent())
    expect(await probeAcpAgent(agent, connectOptions())).toEqual({ name: 'Scripted agent', version: '1.0.0', mcpTransport: 'http' })
    // This agent starts but doesn't answer; the last argument keeps the wait to 100 ms.
    await expect(probeAcpAgent(await discover(scriptedAcpAgent('--mute')), connectOptions(), 100)).rejects.toThrow('AGENT_TIMEOUT')
    await expect(probeAcpAgent({ ...agent, executable: '/no/such/agent' }, connectOptions())).rejects.toThrow('AGENT_LAUNCH_FAILED')
  })
})

describe('Codex', () => {
  test('has only the gateway, and the proxy of its own model', async () => {
    const resolveNetwork = vi.fn(async () => ({ proxyUrl: 'socks5://proxy.example:1080' }))
    const { ask } = await connect(scriptedCodex(), { resolveNetwork })
    // The picture alone exceeds the 4,194,304 characters JsonRpcProcess allows a line. Reporting
    // it back works only because that limit grows with the longest line sent.
    const { thread, proxy, parts } = JSON.parse(await ask('Look', [part('image', 'A'.repeat(6_000_000))]))
    expect(resolveNetwork).toHaveBeenCalledExactlyOnceWith('https://models.example/v1')
    // With socks5h the proxy resolves host names too, where socks5 leaves that to the client.
    expect({ proxy, parts }).toEqual({ proxy: 'socks5h://proxy.example:1080', parts: 2 })
    expect(thread.config).toMatchObject({ 'features.shell_tool': false, 'features.plugins': false, 'features.view_image': false })
    // Arrays must match in length, so there are exactly two servers, and only the gateway is
    // enabled. get_world is approved beforehand because connectOptions lists it among
    // hostManagedTools.
    expect(Object.values(thread.config.mcp_servers)).toMatchObject([
      { enabled: false },
      { enabled: true, http_headers: { Authorization: 'Bearer gateway-token' }, tools: { get_world: { approval_mode: 'approve' } } },
    ])
  })

  test('says each message once, is declined what it asks for, and fails with its own error', async () => {
    const { ask } = await connect(scriptedCodex())
    expect(await ask('talk')).toBe('May I?\n\ndecline')
    // The session outlives a failed turn, so "garble" can still be sent. That one ends the
    // connection itself.
    await expect(ask('overspend')).rejects.toThrow('AGENT_USAGE_LIMIT')
    await expect(ask('garble')).rejects.toThrow('AGENT_DISCONNECTED')
  })
})
