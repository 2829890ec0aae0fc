import type { IconComponent } from '../../foundation/page-chrome'

/** A bin whose lid stands open. */
export const RecycleBinIcon: IconComponent = ({ size = 24, className = '' }) => (
  <svg
    viewBox="0 0 24 24"
    width={size}
    height={size}
    fill="none"
    stroke="currentColor"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden="true"
    className={`lucide ${className}`}
  >
    <path d="M18.5 9.5 17.8 20a2 2 0 0 1-2 2H8.2a2 2 0 0 1-2-2L5.5 9.5M10 12.5v5.5M14 12.5v5.5" />
    <g transform="rotate(-12 4 7)">
      <path d="M4 7h16.5M9 7V5.2A1.4 1.4 0 0 1 10.4 3.8h3.7a1.4 1.4 0 0 1 1.4 1.4V7" />
    </g>
  </svg>
)
