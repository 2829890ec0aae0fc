/** A clapperboard with a face. */
export function Mascot({ size }: { size: number }) {
  // Hidden from screen readers, so whatever holds it must carry the label, as the dock's button
  // does. The negative angle turns the upper bar about its lower left end and lifts the right
  // side.
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" className="flex-none" style={{ width: size, height: size }}>
      <g transform="rotate(-13 3 8)">
        <rect x="2.5" y="4" width="18.5" height="4" rx="1.4" fill="var(--brand)" />
        <path d="M8.2 4 6.4 8M13 4l-1.8 4M17.8 4 16 8" stroke="var(--accent-fg)" strokeWidth="1.5" />
      </g>
      <rect x="2.5" y="9.2" width="19" height="13" rx="4" fill="var(--accent)" />
      <path
        d="M8.3 13.4v1.7M15.7 13.4v1.7M10.2 17.7q1.8 1.5 3.6 0"
        fill="none"
        stroke="var(--accent-fg)"
        strokeWidth="1.7"
        strokeLinecap="round"
      />
    </svg>
  )
}
