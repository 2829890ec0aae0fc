/*
 * Draws a small picture of a file manager window as an SVG, with a sidebar whose second row is
 * highlighted and two folders beside it. Colours come from CSS variables, so it follows the theme,
 * and one translated label describes the whole image to screen readers.
 */
import { useI18n } from '../../foundation/texts/i18n'

/** The workspace folder as the system's file manager shows it. */
export function WorkspaceFileManagerPreview() {
  const { t } = useI18n()
  return (
    <svg
      viewBox="0 0 400 132"
      role="img"
      aria-label={t('projects.workspaceUpgrade.previewAlt')}
      className="pointer-events-none block w-full rounded-lg bg-well select-none"
    >
      <rect x="0.5" y="0.5" width="399" height="131" rx="11.5" fill="none" stroke="var(--border-strong)" />
      <path d="M0 26.5h400M112.5 26.5V132" stroke="var(--border)" />
      {[16, 28, 40].map((x) => (
        <circle key={x} cx={x} cy="13.5" r="3.5" fill="var(--card4)" />
      ))}
      <rect x="172" y="10" width="56" height="7" rx="3.5" fill="var(--card4)" />
      {[42, 60, 78, 96].map((y, row) => (
        <rect
          key={y}
          x="14"
          y={y}
          width={row === 1 ? 78 : 62}
          height="8"
          rx="4"
          fill={row === 1 ? 'var(--brand-border)' : 'var(--card3)'}
        />
      ))}
      <Folder x={158} color="var(--product-palette-green)" />
      <Folder x={272} color="var(--product-palette-blue)" />
    </svg>
  )
}

/**
 * Drawn around its own origin and moved as a whole, so only x differs between folders. It reaches
 * 65 units down from 44, to 109, and so stays within the height of 132.
 */
function Folder({ x, color }: { x: number; color: string }) {
  return (
    <g transform={`translate(${x} 44)`}>
      <path d="M4 6a5 5 0 0 1 5-5h15l6 7h25a5 5 0 0 1 5 5v30a5 5 0 0 1-5 5H9a5 5 0 0 1-5-5z" fill={color} opacity="0.55" />
      <path d="M4 17h56v26a5 5 0 0 1-5 5H9a5 5 0 0 1-5-5z" fill={color} />
      <rect x="10" y="58" width="44" height="7" rx="3.5" fill="var(--fg-muted)" />
    </g>
  )
}
