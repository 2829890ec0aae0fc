/** Five clips on a timeline, in the product's colours. */
const CLIPS = [
  { width: 8, color: 'var(--product-palette-yellow)' },
  { width: 16, color: 'var(--product-palette-red)' },
  { width: 24, color: 'var(--product-palette-green)' },
  { width: 16, color: 'var(--product-palette-blue)' },
  { width: 8, color: 'var(--product-palette-purple)' },
]

/**
 * The five bars sit 5.3 units apart and are 4.3 high, so one unit stays free between them. The
 * last begins at 7.2 + 4 × 5.3 = 28.4 and ends at 32.7, which leaves nearly equal space above and
 * below.
 */
export function LogoMark({ size }: { size: number }) {
  return (
    <svg viewBox="0 0 40 40" width={size} height={size} aria-hidden="true">
      <rect width="40" height="40" rx="11" fill="var(--well)" />
      {CLIPS.map(({ width, color }, row) => (
        <rect key={color} x="9.5" y={7.2 + row * 5.3} width={width} height="4.3" rx="2.15" fill={color} />
      ))}
    </svg>
  )
}
