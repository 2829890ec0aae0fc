import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ProviderSummary } from '#schema/generation/provider-settings'
import { AuthContext, type AuthContextValue } from '../../library/account/account-context'
import { renderControl } from '../test-controls'
import { GlobalGenerationSettingsPanel } from './global-generation-settings-panel'

test('with keys of the environment, whose models are fixed, the provider can still be chosen', async () => {
  const models: Record<string, string> = { volcengine: 'doubao-seedance-2-0-260128', kie: 'bytedance/seedance-2-mini' }
  const setRoute = vi.fn()
  await renderControl(
    <AuthContext value={{} as AuthContextValue}>
      <GlobalGenerationSettingsPanel />
    </AuthContext>,
    {
      getRouting: async () => ({ text: 'gemini', image: 'kie', video: 'volcengine' }),
      getProvider: async (provider) =>
        ({
          provider,
          configured: provider in models,
          capabilities: ['video'],
          videoModel: models[provider],
          source: { kind: 'env' },
        }) as ProviderSummary,
      updateProviderModels: () => Promise.reject(new Error('Nothing is stored of this provider.')),
      setRoute,
    },
  )
  await page.getByRole('group', { name: 'Videos' }).getByRole('combobox').click()
  await expect.poll(() => page.getByRole('option').elements()).toHaveLength(2)
  await page.getByRole('option', { name: 'Mini' }).click()
  await expect.poll(() => setRoute.mock.calls).toEqual([['video', 'kie']])
})
