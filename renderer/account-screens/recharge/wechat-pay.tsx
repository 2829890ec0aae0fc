/*
 * Draws what a WeChat payment shows on screen: the mark, the mark beside a label, and a QR code
 * for a payment link. The link is encoded in the renderer into an SVG data URL, so the picture
 * needs no request of its own. The mark is then laid over the middle of that picture, which ties
 * the overlay's size to the error correction chosen in the encoder.
 */
import { useMemo } from 'react'
import { renderSVG } from 'uqr'
import { useI18n } from '../../foundation/texts/i18n'

// The payment service's own colours, which no theme changes.
const WECHAT_PAY_GREEN = '#00C800'
const WECHAT_PAY_WHITE = '#FFFFFF'

export function WeChatPayMark({ className }: { className: string }) {
  return (
    <svg role="img" aria-label="WeChat Pay" viewBox="0 0 48 48" className={className}>
      <path d="M14 6h20a11 11 0 0 1 11 11v9a11 11 0 0 1-11 11H18l-9 7v-8.2A11 11 0 0 1 3 26v-9A11 11 0 0 1 14 6Z" fill={WECHAT_PAY_GREEN} />
      <path d="m15 22 6 6 12-13" fill="none" stroke={WECHAT_PAY_WHITE} strokeWidth="4" strokeLinecap="round" strokeLinejoin="round" />
    </svg>
  )
}

export function WeChatPayBrand({ label }: { label: string }) {
  return (
    <div className="flex items-center gap-2.5">
      <WeChatPayMark className="size-8" />
      <div>
        <p className="font-semibold">{label}</p>
        <p className="text-xs text-fg-secondary">WeChat Pay</p>
      </div>
    </div>
  )
}

export function PaymentQrCode({ link }: { link: string | undefined }) {
  const { t } = useI18n()
  const image = useMemo(() => (link ? encodeQrImage(link) : null), [link])
  // Null stands for no link yet as well as for one that could not be encoded. The placeholder has
  // the size of the picture, so the layout doesn't jump when the code appears.
  if (!image) {
    return <p className="grid size-64 place-items-center rounded-lg bg-card2 text-fg-muted">{t('account.credits.recharge.loadingQr')}</p>
  }
  return (
    <div className="grid place-items-center *:[grid-area:1/1]">
      <img src={image} alt={t('account.credits.recharge.qrAlt')} draggable={false} className="size-64 rounded-lg" />
      <span className="grid size-11 place-items-center rounded-md" style={{ background: WECHAT_PAY_WHITE }}>
        <WeChatPayMark className="size-8" />
      </span>
    </div>
  )
}

/** With the strongest error correction, because the mark covers the middle. Null for a link that is too long. */
function encodeQrImage(link: string): string | null {
  try {
    // The SVG must be percent-encoded, because a raw # from a colour would end the data URL early.
    return `data:image/svg+xml,${encodeURIComponent(renderSVG(link, { ecc: 'H', border: 3 }))}`
  } catch {
    return null
  }
}
