/*
 * Offers a way to reach a person about credits: a button that opens a dialog with a QR image, an
 * email address, or both. Two build settings decide which parts appear, and each part is left out
 * on its own when its setting is missing. A failed image and a failed copy are reported in place,
 * so one way of contact still works when the other doesn't.
 */
import { useMutation } from '@tanstack/react-query'
import { Headset } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle, DialogTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { FailureNotice } from '../form-parts'

const KEYS = 'account.credits.recharge.contact'

/** Settings of the build. */
const QR_IMAGE: string | undefined = import.meta.env.VITE_SALES_QR_IMAGE
/**
 * Vite replaces import.meta.env values at build time, so a changed address needs a new build.
 */
const SUPPORT_EMAIL: string | undefined = import.meta.env.VITE_SUPPORT_EMAIL

/** The button and its dialog. A build that names no contact has neither. */
export function CreditContactDialog() {
  const { t } = useI18n()
  // Lives outside DialogContent, so closing and reopening the dialog doesn't reset it. After one
  // load error the notice stays until this component is mounted anew.
  const [imageFailed, setImageFailed] = useState(false)
  // Has to stay below the hooks, which React requires to run in the same order on each render.
  if (!QR_IMAGE && !SUPPORT_EMAIL) return null
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="ghost" iconLeft={<Headset />}>
          {t(`${KEYS}.action`)}
        </Button>
      </DialogTrigger>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t(`${KEYS}.title`)}</DialogTitle>
          <DialogDescription>{t(`${KEYS}.description`)}</DialogDescription>
        </DialogHeader>
        {QR_IMAGE && (
          <section className="grid justify-items-center gap-3 rounded-lg bg-card3 p-4">
            <h3 className="font-semibold">{t(`${KEYS}.wechat`)}</h3>
            {imageFailed ? (
              <FailureNotice>{t(`${KEYS}.imageFailed`)}</FailureNotice>
            ) : (
              <img
                src={QR_IMAGE}
                alt={t(`${KEYS}.qrAlt`)}
                className="w-56 rounded-md bg-fg-on-media p-2"
                onError={() => setImageFailed(true)}
              />
            )}
            <p className="text-xs text-fg-secondary">{t(`${KEYS}.scanHint`)}</p>
          </section>
        )}
        {SUPPORT_EMAIL && <EmailRow address={SUPPORT_EMAIL} />}
        <p className="text-xs text-fg-muted">{t(`${KEYS}.privacy`)}</p>
      </DialogContent>
    </Dialog>
  )
}

function EmailRow({ address }: { address: string }) {
  const { t } = useI18n()
  // The mutation supplies the three states the row shows: pending spins the button, success
  // changes its label to the copied text, and a rejected clipboard write brings up the notice. The
  // copied label stays until the next attempt or until the row unmounts.
  const copy = useMutation({ mutationFn: () => navigator.clipboard.writeText(address) })
  return (
    <>
      <div className="flex items-center justify-between gap-3">
        <div>
          <p className="text-xs text-fg-muted">{t(`${KEYS}.email`)}</p>
          <p className="wrap-anywhere select-text">{address}</p>
        </div>
        <Button variant="secondary" loading={copy.isPending} onClick={() => copy.mutate()}>
          {t(copy.isSuccess ? `${KEYS}.copied` : `${KEYS}.copyEmail`)}
        </Button>
      </div>
      <FailureNotice>{copy.isError && t(`${KEYS}.copyFailed`)}</FailureNotice>
    </>
  )
}
