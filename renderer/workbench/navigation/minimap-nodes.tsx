import { memo } from 'react'
import { once } from '#schema/canvas/canvas-index'
import { getWorkbenchNodeDefinition } from '../node-types/node-definitions'
import type { MinimapLayout, MinimapRect } from './minimap-projection'

interface MinimapNodesProps {
  rects: MinimapLayout['nodeRects']
  /** The nodes of a production; the others are faint. */
  scopeIds: ReadonlySet<string> | undefined
  hoverScript: { current: (id: string, isHovered: boolean) => void }
}

const OUT_OF_SCOPE_OPACITY = 0.08

/** Scripts can be pointed at. All others are drawn together by their looks, because a canvas can have thousands. */
export const MinimapNodes = memo(function MinimapNodes({ rects, scopeIds, hoverScript }: MinimapNodesProps) {
  const isFaint = (id: string) => scopeIds !== undefined && !scopeIds.has(id)
  const looks = new Map<string, { ink: string; opacity: number; outline: string }>()
  for (const [index, rect] of rects.entries()) {
    if (rect.type === 'script') continue
    const ink = inkOf(rect.type)
    // Neighbours differ a little, so that they don't run together.
    const opacity = isFaint(rect.id) ? OUT_OF_SCOPE_OPACITY : 0.42 + (index % 3) * 0.12
    const key = `${ink} ${opacity}`
    const look = looks.get(key) ?? { ink, opacity, outline: '' }
    look.outline += outlineOf(rect)
    looks.set(key, look)
  }
  return (
    <>
      {[...looks].map(([key, { ink, opacity, outline }]) => (
        <path key={key} d={outline} fill={ink} fillOpacity={opacity} />
      ))}
      {rects
        .filter(({ type }) => type === 'script')
        .map(({ id, type, left, top, width, height }) => (
          <rect
            key={id}
            x={left}
            y={top}
            width={width}
            height={height}
            rx={radiusOf({ width, height })}
            fill={inkOf(type)}
            fillOpacity={isFaint(id) ? OUT_OF_SCOPE_OPACITY : 1}
            onPointerEnter={() => hoverScript.current(id, true)}
            onPointerLeave={() => hoverScript.current(id, false)}
          />
        ))}
    </>
  )
})

const inkOf = (type: string) => getWorkbenchNodeDefinition(type)?.ink ?? 'var(--fg-secondary)'

const radiusOf = ({ width, height }: Pick<MinimapRect, 'width' | 'height'>) => Math.min(width, height) * 0.05

/** A rectangle with round corners, as a part of a path. Choosing a production draws all of them anew, in other groups. */
const outlineOf = once(({ left, top, width, height }: MinimapRect): string => {
  const r = radiusOf({ width, height })
  const corner = (x: number, y: number) => `a${r} ${r} 0 0 1 ${x} ${y}`
  const [across, down] = [width - 2 * r, height - 2 * r]
  return `M${left + r} ${top}h${across}${corner(r, r)}v${down}${corner(-r, r)}h${-across}${corner(-r, -r)}v${-down}${corner(r, -r)}z`
})
