import { useState } from 'react'
import { VIDEO_PROMPT_COMPOSER_VERSION } from '#schema/prompts/video/video-prompt'
import { Badge, Button, Tabs, TabsContent, TabsList, TabsTrigger, Textarea } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useUnsavedQuestion } from '../../foundation/overlays/use-unsaved-question'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { ButtonCreditCost } from './button-credit-cost'

interface VideoProviderPromptDialogProps {
  open: boolean
  nodePrompt: string
  /** The same with the provider's names for what is uploaded, from which the user's own starts. */
  promptForProvider: string
  /** What the provider got in the node's last run. */
  submittedPrompt?: string | undefined
  submittedComposerVersion?: string | undefined
  providerPromptOverride?: string | undefined
  generationDisabled: boolean
  /** What a run costs, where that is known. */
  credits: number | undefined
  onOpenChange: (open: boolean) => void
  onSaveOverride: (prompt: string) => void
  onSaveOverrideAndGenerate: (prompt: string) => void
  onUseAutomaticAndGenerate: () => void
}

/** Shows what a video's provider is told, and lets the user say it in their own words instead. */
export function VideoProviderPromptDialog(props: VideoProviderPromptDialogProps) {
  const { t } = useI18n()
  /** Until the user writes, the field follows what is stored. */
  const [written, setWritten] = useState<string>()
  const stored = props.providerPromptOverride || props.promptForProvider
  function close() {
    setWritten(undefined)
    props.onOpenChange(false)
  }
  const { leave, question } = useUnsavedQuestion(written !== undefined && written.trim() !== stored.trim(), close)
  return (
    <Dialog open={props.open} onOpenChange={leave}>
      <DialogContent className="w-180 max-w-[calc(100vw-2rem)]">
        <DialogHeader>
          <DialogTitle>{t('canvas.prompt.submittedPrompt.title')}</DialogTitle>
          <DialogDescription>{t('canvas.prompt.submittedPrompt.description')}</DialogDescription>
        </DialogHeader>
        <PromptChoice {...props} {...{ stored, written, setWritten, close }} />
        {question}
      </DialogContent>
    </Dialog>
  )
}

const TAB = 'mt-3 grid grid-cols-1 content-start gap-3 data-[state=active]:h-80'
const TEXT = 'h-56 resize-none font-mono text-xs'

interface PromptChoiceProps extends VideoProviderPromptDialogProps {
  stored: string
  written: string | undefined
  setWritten: (text: string) => void
  close: () => void
}

function PromptChoice({
  stored,
  written,
  setWritten,
  close,
  nodePrompt,
  promptForProvider,
  submittedPrompt,
  submittedComposerVersion,
  providerPromptOverride: override,
  generationDisabled,
  credits,
  ...actions
}: PromptChoiceProps) {
  const { t, locale } = useI18n()
  const storedTab = override ? 'custom' : 'automatic'
  const [tab, setTab] = useState(storedTab)
  const draft = written ?? stored
  const [seen, setSeen] = useState({ nodePrompt, override })
  if (seen.nodePrompt !== nodePrompt || seen.override !== override) {
    setSeen({ nodePrompt, override })
    if (written === undefined) setTab(storedTab)
  }
  const prompt = draft.trim()
  const lengthOf = (text: string) => text.length.toLocaleString(toIntlLocale(locale))
  const price = credits !== undefined && <ButtonCreditCost credits={credits} />
  const closeAfter = (action: () => void) => () => {
    action()
    close()
  }
  return (
    <>
      <div className="flex flex-wrap gap-1.5">
        <Badge>{`${t('canvas.prompt.submittedPrompt.nodeLength')} ${lengthOf(nodePrompt)}`}</Badge>
        {submittedPrompt && <Badge>{`${t('canvas.prompt.submittedPrompt.providerLength')} ${lengthOf(submittedPrompt)}`}</Badge>}
        {submittedComposerVersion && <Badge>{submittedComposerVersion}</Badge>}
      </div>
      <Tabs value={tab} onValueChange={setTab}>
        <TabsList>
          <TabsTrigger value="automatic">{t('canvas.prompt.submittedPrompt.automaticTab')}</TabsTrigger>
          <TabsTrigger value="custom">{t('canvas.prompt.submittedPrompt.customTab')}</TabsTrigger>
          <TabsTrigger value="history" disabled={!submittedPrompt}>
            {t('canvas.prompt.submittedPrompt.historyTab')}
          </TabsTrigger>
        </TabsList>
        <TabsContent value="automatic" className={TAB}>
          <Heading
            title={`${t('canvas.prompt.submittedPrompt.automaticTitle')} · ${VIDEO_PROMPT_COMPOSER_VERSION}`}
            text={t('canvas.prompt.submittedPrompt.automaticDescription')}
          />
          {override && (
            <Badge tone="warn" className="justify-self-start">
              {t('canvas.prompt.submittedPrompt.overrideWillClear')}
            </Badge>
          )}
        </TabsContent>
        <TabsContent value="custom" className={TAB}>
          <Heading title={t('canvas.prompt.submittedPrompt.customTitle')} text={t('canvas.prompt.submittedPrompt.customDescription')} />
          <Textarea
            aria-label={t('canvas.prompt.submittedPrompt.customTitle')}
            value={draft}
            className={TEXT}
            onChange={({ target }) => setWritten(target.value)}
          />
          <div className="flex items-center gap-1.5">
            <Button type="button" variant="secondary" size="sm" onClick={() => setWritten(promptForProvider)}>
              {t('canvas.prompt.submittedPrompt.useNodePrompt')}
            </Button>
            <Button
              type="button"
              variant="secondary"
              size="sm"
              disabled={!submittedPrompt}
              onClick={() => setWritten(submittedPrompt ?? '')}
            >
              {t('canvas.prompt.submittedPrompt.copyHistory')}
            </Button>
            <span className="ml-auto text-xs text-fg-muted tabular-nums">{`${lengthOf(draft)} ${t('canvas.prompt.submittedPrompt.characters')}`}</span>
          </div>
        </TabsContent>
        <TabsContent value="history" className={TAB}>
          <Heading title={t('canvas.prompt.submittedPrompt.historyTitle')} text={t('canvas.prompt.submittedPrompt.historyDescription')} />
          <Textarea readOnly aria-label={t('canvas.prompt.submittedPrompt.historyTitle')} value={submittedPrompt} className={TEXT} />
        </TabsContent>
      </Tabs>
      <DialogFooter>
        <Button type="button" variant="ghost" onClick={close}>
          {t('common.actions.cancel')}
        </Button>
        {tab === 'automatic' && (
          <Button type="button" disabled={generationDisabled} onClick={closeAfter(actions.onUseAutomaticAndGenerate)}>
            {t('canvas.prompt.submittedPrompt.automaticGenerate')}
            {price}
          </Button>
        )}
        {tab === 'custom' && (
          <>
            <Button type="button" variant="secondary" disabled={!prompt} onClick={closeAfter(() => actions.onSaveOverride(prompt))}>
              {t('canvas.prompt.submittedPrompt.saveOnly')}
            </Button>
            <Button
              type="button"
              disabled={!prompt || generationDisabled}
              onClick={closeAfter(() => actions.onSaveOverrideAndGenerate(prompt))}
            >
              {t('canvas.prompt.submittedPrompt.saveAndGenerate')}
              {price}
            </Button>
          </>
        )}
      </DialogFooter>
    </>
  )
}

function Heading({ title, text }: { title: string; text: string }) {
  return (
    <div>
      <h3 className="font-medium">{title}</h3>
      <p className="mt-1 text-xs text-fg-muted">{text}</p>
    </div>
  )
}
