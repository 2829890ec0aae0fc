import { onTestFinished, vi } from 'vitest'
import type { TextProviderConfig } from '#schema/generation/provider-configs'
import { startTextModelStandIn } from '../../stand-ins/text-model'
import { GeminiNovelAssetProvider } from './gemini-novel-asset-provider'

/** The client, connected to a stand-in of its own that goes with the test. */
export async function testTextModel(provider: TextProviderConfig['provider'] = 'gemini', changes: Partial<TextProviderConfig> = {}) {
  const standIn = await startTextModelStandIn()
  const logs = (['info', 'warn', 'error'] as const).map((level) => vi.spyOn(console, level).mockImplementation(() => {}))
  onTestFinished(async () => {
    for (const log of logs) log.mockRestore()
    await standIn.close()
  })
  const config = { ...standIn.configFor(provider), ...changes }
  return {
    standIn,
    client: new GeminiNovelAssetProvider({ keys: { getTextProviderConfig: () => config }, fetch }),
    steps: () => standIn.requests.map(({ step }) => step),
    paidSteps: () => standIn.ledger.charges.map(({ step }) => step),
    logged: () => logs.flatMap((log) => log.mock.calls.flat()).join('\n'),
  }
}
