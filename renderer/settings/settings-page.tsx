import { Settings } from 'lucide-react'
import { useState } from 'react'
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../foundation/controls'
import { AppPage, AppPageHeader } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { GlobalGenerationSettingsPanel } from '../generation-controls'
import type { SettingsViewProps } from '../library/interface-parts'
import { AssistantConnectionPanel } from './connections/assistant-connection-panel'
import { DiagnosticsSettingsCard } from './diagnostics-settings-card'
import { LocalWorkspaceFolderControl } from './local-workspace-folder-control'
import { ProviderSettingsPanel } from './providers/provider-settings-panel'
import { ProxySettingsCard } from './proxy-settings-card'
import { SettingsCard, SettingsSection } from './settings-card'
import { DesktopUpdateDetails } from './updates/desktop-update-details'

const TABS = ['generation', 'providers', 'mcp', 'network', 'diagnostics', 'workspace'] as const

/** Only the active tab is mounted: a card reads its data when it is shown, and stops when it is left. */
export function SettingsPage({ providersFor, onBack }: SettingsViewProps) {
  const { t } = useI18n()
  const [tab, setTab] = useState<string>(providersFor ? 'providers' : 'generation')
  const heading = (name: Exclude<(typeof TABS)[number], 'providers' | 'mcp'>) => ({
    title: t(`settings.sections.${name}`),
    description: t(`settings.sections.${name}Description`),
  })
  return (
    <AppPage>
      <AppPageHeader title={t('settings.title')} icon={Settings} backAction={{ label: t('common.actions.back'), onClick: onBack }} />
      <Tabs value={tab} onValueChange={setTab} className="grid max-w-300 grid-cols-1 gap-6 pb-8">
        <TabsList aria-label={t('settings.title')} className="max-w-full flex-wrap">
          {TABS.map((name) => (
            <TabsTrigger key={name} value={name}>
              {t(`settings.sections.${name}`)}
            </TabsTrigger>
          ))}
        </TabsList>
        <TabsContent value="generation">
          <SettingsSection {...heading('generation')}>
            <SettingsCard>
              <GlobalGenerationSettingsPanel surface="page" onConfigureProviders={() => setTab('providers')} />
            </SettingsCard>
          </SettingsSection>
        </TabsContent>
        <TabsContent value="providers">
          <ProviderSettingsPanel initialCapability={providersFor} />
        </TabsContent>
        <TabsContent value="mcp" className="max-w-220">
          <AssistantConnectionPanel />
        </TabsContent>
        <TabsContent value="network" className="max-w-180">
          <SettingsSection {...heading('network')}>
            <ProxySettingsCard />
          </SettingsSection>
        </TabsContent>
        <TabsContent value="diagnostics" className="max-w-180">
          <SettingsSection {...heading('diagnostics')}>
            <SettingsCard>
              <DesktopUpdateDetails />
            </SettingsCard>
            <DiagnosticsSettingsCard />
          </SettingsSection>
        </TabsContent>
        <TabsContent value="workspace" className="max-w-180">
          <SettingsSection {...heading('workspace')}>
            <LocalWorkspaceFolderControl />
          </SettingsSection>
        </TabsContent>
      </Tabs>
    </AppPage>
  )
}
