/*
 * Draws an info button whose panel tells where the messages of the current route go, who charges
 * for them and what the conversation has used. The route picks the hint and the cloud model whose
 * rates are listed, while the usage comes from the conversation, so a receipt can show even if the
 * route has no cloud model. The engines can be scanned again from here, and the agent settings
 * opened.
 */
import { Info } from 'lucide-react'
import type { AssistantBillingRecord, CloudAssistantModel } from '#schema/records/assistant-engines'
import { Button } from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger, WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { toIntlLocale } from '../../foundation/texts/locale'
import { useConversation } from '../dock/assistant-queries'
import { PANEL_MARKS } from '../dock/dock-state'
import { AssistantAgentSettings } from '../engines/agent-settings'
import { findCloudModel, isCloudRoute } from '../engines/route-choice'
import type { AssistantSettings } from '../panel/use-assistant-settings'

/** Where a request goes, and what it costs. */
export function ConnectionInfo({ settings, locked }: { settings: AssistantSettings; locked: boolean }) {
  const { t } = useI18n()
  // Being locked only adds a line on why model and mode are fixed; scanning again stays possible.
  const { route, engines, isScanning, rescan } = settings
  const usage = useConversation((state) => state?.usage)
  const title = t('assistantRuntime.connectionInfo')
  // The hint asks for a cloud route first and for the engine second. A cloud route on the builtin
  // engine therefore gets cloudHint, and the line on local tools as well.
  const isBuiltin = route.engine === 'builtin'
  return (
    <FloatingPanel>
      <WithTooltip tooltip={title}>
        <FloatingPanelTrigger asChild>
          <Button type="button" variant="ghostSecondary" size="iconSm" aria-label={title} iconLeft={<Info size={16} />} />
        </FloatingPanelTrigger>
      </WithTooltip>
      <FloatingPanelContent
        {...PANEL_MARKS}
        side="top"
        align="end"
        collisionPadding={16}
        aria-label={title}
        className="grid max-h-(--radix-popover-content-available-height) w-80 max-w-[calc(100vw-32px)] gap-2 overflow-y-auto text-xs text-fg-secondary"
      >
        <h3 className="text-sm font-semibold text-fg">{title}</h3>
        <p>{t(`assistantRuntime.${isCloudRoute(route) ? 'cloudHint' : isBuiltin ? 'builtinHint' : 'externalHint'}`)}</p>
        {isBuiltin && <p>{t('assistantRuntime.localTools')}</p>}
        <Costs model={findCloudModel(route, engines)} usage={usage} />
        <p>{t('assistantRuntime.productionScope')}</p>
        <p>{t('assistantRuntime.sessionHint')}</p>
        {locked && <p>{t('assistantRuntime.fixedSettings')}</p>}
        <div className="mt-1 flex flex-wrap justify-end gap-2">
          <Button variant="secondary" size="sm" loading={isScanning} onClick={rescan}>
            {t('assistantRuntime.refresh')}
          </Button>
          <AssistantAgentSettings />
        </div>
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/**
 * Without a model and without usage nothing is drawn inside the box, and its empty:hidden class
 * then takes the box itself away.
 */
function Costs({ model, usage }: { model: CloudAssistantModel | undefined; usage: readonly AssistantBillingRecord[] | undefined }) {
  const { t, locale } = useI18n()
  // Small amounts need the six decimals: 0.000125 credits stays whole, while the default of three
  // would show 0.
  const number = new Intl.NumberFormat(toIntlLocale(locale), { maximumFractionDigits: 6 })
  // The keys of the values must be the names in the template's braces.
  const line = (key: 'tokenRates' | 'longContextRates' | 'tokenReceipt', values: Record<string, number>) => (
    <p>
      {interpolateMessage(
        t(`assistantRuntime.${key}`),
        Object.fromEntries(Object.entries(values).map(([name, value]) => [name, number.format(value)])),
      )}
    </p>
  )
  // A threshold of 0 hides its line just as a missing one does, and a missing multiplier reads as
  // 1. An empty usage list still gives a receipt of 0 tokens. Records of 100 in and 20 out, then
  // 50 in and 30 out, add up to 200 tokens.
  return (
    <div className="grid gap-1 rounded-md bg-card3 px-2.5 py-2 text-fg tabular-nums empty:hidden">
      {model && line('tokenRates', { input: model.input_credits_per_million, output: model.output_credits_per_million })}
      {model?.long_context_threshold
        ? line('longContextRates', {
            threshold: model.long_context_threshold,
            input: model.long_context_input_multiplier ?? 1,
            output: model.long_context_output_multiplier ?? 1,
          })
        : null}
      {usage &&
        line('tokenReceipt', {
          tokens: usage.reduce((sum, record) => sum + record.input_tokens + record.output_tokens, 0),
          credits: usage.reduce((sum, record) => sum + record.credits, 0),
        })}
    </div>
  )
}
