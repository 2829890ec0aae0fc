import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { render } from 'vitest-browser-react'
import { sampleVideoModel } from '#schema/generation/sample-cloud-models'
import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { byokQueryKey, cloudGenerationAccountQueryKey, generationSettingsQueryKey } from '../generation-controls'
import { AuthProvider } from '../library/account/account-context'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { EditorContext } from '../workbench/editor/editor-context'
import { NodeBottomPanel } from './node-bottom-panel'

/** The panel that a click on the editor's selected node opens, for somebody who may use the cloud. */
export function renderNodePanel(editor: CanvasEditor) {
  const client = new QueryClient()
  client.setQueryDefaults([], { staleTime: Infinity })
  client.setQueryData(generationSettingsQueryKey, { cloudGenerationAllowed: true, cloudModelDefaults: {} })
  client.setQueryData(cloudGenerationAccountQueryKey, { videoModels: [sampleVideoModel('present')], balanceCredits: 20 })
  client.setQueryData([...byokQueryKey, 'provider-summaries'], {})
  client.setQueryData([...byokQueryKey, 'routing'], null)
  return render(
    <I18nProvider>
      <QueryClientProvider client={client}>
        <AuthProvider>
          <TooltipProvider>
            <EditorContext value={editor}>
              <NodeBottomPanel />
            </EditorContext>
          </TooltipProvider>
        </AuthProvider>
      </QueryClientProvider>
    </I18nProvider>,
  )
}
