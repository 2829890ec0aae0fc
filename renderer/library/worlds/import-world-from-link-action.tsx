/*
 * Shows a button that opens a dialog with one text field, and hands the trimmed link to the import
 * mutation. Success closes the dialog, raises a toast and passes the new world's id to the caller;
 * a failure keeps the dialog open with the link still in the field and an error beneath it. The
 * mutation's pending flag locks the field, the buttons and the closing of the dialog until the
 * import has settled.
 */
import { Link } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { Button, Field, Input } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { readTechnicalErrorCode } from '../../foundation/errors'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import { appToast } from '../../foundation/toasts'
import { useImportWorldFromLinkMutation } from './world-mutations'
import { canImportStoredWorldFromLink } from './world-packages'

/** A button that asks for a share link and brings the world behind it into the library. Not there in a plain browser. */
export function ImportWorldFromLinkAction({ onImported }: { onImported?: (worldId: string) => void }) {
  const { t } = useI18n()
  const [open, setOpen] = useState(false)
  const [url, setUrl] = useState('')
  const [error, setError] = useState<string | null>(null)
  const worldImport = useImportWorldFromLinkMutation()
  const importing = worldImport.isPending
  // This return has to stay below the hooks, because React needs the same hooks to run in each
  // render.
  if (!canImportStoredWorldFromLink()) return null

  // Clears the link and the error as well, so that the dialog opens empty the next time.
  function close() {
    setOpen(false)
    setUrl('')
    setError(null)
  }

  async function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    const link = url.trim()
    // The Enter key can submit the form too, so an empty link or a running import is caught here
    // as well as by the buttons.
    if (!link || importing) return
    setError(null)
    try {
      const { worldId, worldName, missingBlobHashes } = await worldImport.mutateAsync(link)
      close()
      const values = { name: worldName, count: missingBlobHashes.length }
      // A world can arrive although some of its blobs are missing. With two missing hashes the
      // count is 2 and the toast is a warning; with none it is a plain success.
      if (values.count > 0) appToast.warning(interpolateMessage(t('worlds.linkImport.successPartial'), values))
      else appToast.success(interpolateMessage(t('worlds.linkImport.success'), values))
      onImported?.(worldId)
    } catch (failure) {
      console.warn('World link import failed.', failure)
      setError(describeFailure(failure, t))
    }
  }

  return (
    <>
      <Button type="button" variant="ghostSecondary" iconLeft={<Link size={16} />} onClick={() => setOpen(true)}>
        {t('worlds.actions.importFromLink')}
      </Button>
      <Dialog open={open} onOpenChange={(next) => !next && !importing && close()}>
        <DialogContent showCloseButton={!importing}>
          <form className="grid gap-4" onSubmit={(event) => void submit(event)}>
            <DialogHeader>
              <DialogTitle>{t('worlds.linkImport.title')}</DialogTitle>
              <DialogDescription>{t('worlds.linkImport.description')}</DialogDescription>
            </DialogHeader>
            <Field label={t('worlds.linkImport.urlLabel')} error={error}>
              <Input
                autoFocus
                type="text"
                inputMode="url"
                autoComplete="off"
                spellCheck={false}
                maxLength={2048}
                placeholder={t('worlds.linkImport.urlPlaceholder')}
                value={url}
                disabled={importing}
                onChange={(event) => {
                  setUrl(event.target.value)
                  setError(null)
                }}
              />
            </Field>
            <DialogFooter>
              <Button type="button" variant="secondary" disabled={importing} onClick={close}>
                {t('common.actions.cancel')}
              </Button>
              <Button type="submit" loading={importing} disabled={!url.trim()}>
                {t(importing ? 'worlds.linkImport.importing' : 'worlds.linkImport.submit')}
              </Button>
            </DialogFooter>
          </form>
        </DialogContent>
      </Dialog>
    </>
  )
}

/**
 * Builds a message key from the technical code of the failure. It relies on the lookup giving back
 * the key itself when no text exists, and then falls back to the general message.
 */
function describeFailure(failure: unknown, t: Translate): string {
  const key = `worlds.linkImport.errors.${readTechnicalErrorCode(failure)}` as MessageKey
  const text = t(key)
  return text === key ? t('worlds.linkImport.errors.unexpected') : text
}
