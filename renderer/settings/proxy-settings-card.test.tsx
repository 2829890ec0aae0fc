import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ProxySettings, ProxySettingsInput } from '#bridge/proxy-settings'
import { I18nProvider } from '../foundation/texts/i18n'
import { ProxySettingsCard } from './proxy-settings-card'

const STALE: ProxySettings = { mode: 'system', proxyBypassRules: 'old.example', source: 'system', updatedAt: null }

test.each(['typed', 'saved'])('a first answer that comes late leaves what was %s', async (step) => {
  let answerLate = () => {}
  const late = new Promise<ProxySettings>((resolve) => (answerLate = () => resolve(STALE)))
  const settings = { getProxy: () => late, setProxy: async (input: ProxySettingsInput) => ({ ...STALE, ...input, source: 'manual' }) }
  Object.defineProperty(window, 'tovan', { value: { settings }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const screen = await render(
    <I18nProvider>
      <QueryClientProvider client={new QueryClient()}>
        <ProxySettingsCard />
      </QueryClientProvider>
    </I18nProvider>,
  )
  const bypass = screen.getByLabelText('Hosts to reach without the proxy')
  await bypass.fill('new.example')
  if (step === 'saved') {
    await screen.getByRole('button', { name: 'Save proxy' }).click()
    await expect.element(screen.getByRole('status')).toHaveTextContent('saved and in use')
  }
  answerLate()
  await new Promise(requestAnimationFrame)
  await expect.element(screen.getByText(step === 'saved' ? 'In use: what was set here' : 'In use: the system’s settings')).toBeVisible()
  await expect.element(bypass).toHaveValue('new.example')
})
