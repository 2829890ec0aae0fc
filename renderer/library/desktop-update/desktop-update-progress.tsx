/** A capsule that fills like a glass of water. */
export function DesktopUpdateProgress({ progress, label }: { progress: number; label: string }) {
  // The drawing is 40 units high, so each missing per cent lowers the water by 0.4: at 25 it
  // stands 30 units down, at 100 not at all. The picture is hidden from screen readers because the
  // bar around it already carries the value.
  return (
    <span
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={progress}
      className="flex items-center gap-0.5 text-3xs tabular-nums"
    >
      <svg viewBox="0 0 24 40" width="12" height="20" aria-hidden="true" className="desktop-update-capsule">
        <rect x="1" y="1" width="22" height="38" rx="11" fill="none" stroke="currentColor" strokeWidth="2" opacity="0.5" />
        {progress > 0 && (
          <g className="desktop-update-level" style={{ transform: `translateY(${(100 - progress) * 0.4}px)` }}>
            <path className="desktop-update-wave" d="M0 1.5q6-3 12 0t12 0 12 0 12 0V42H0z" fill="var(--brand)" />
          </g>
        )}
      </svg>
      {progress}%
    </span>
  )
}
