import type { CanvasConnection, CanvasWindow } from '#schema/canvas/canvas-document'

const COLUMNS = 40
const NODES = 1000
const CONNECTIONS = 1500
const [WIDTH, HEIGHT] = [320, 180]
const CELL = { x: 440, y: 260 }
const PICTURES = 100

export const ZOOM = 0.5

export const pictureOf = (index: number) => `/pictures/${index % PICTURES}.webp`

export const windows: CanvasWindow[] = Array.from({ length: NODES }, (_, index) => ({
  id: `node-${index}`,
  type: 'image-generation',
  title: `Shot ${index + 1}`,
  x: (index % COLUMNS) * CELL.x,
  y: Math.floor(index / COLUMNS) * CELL.y,
  width: WIDTH,
  height: HEIGHT,
  zIndex: index + 1,
  data: { picture: pictureOf(index) },
  updatedAt: '',
}))

/** Each node leads to the next ones, as shots do, and some reach over several rows. */
export const connections: CanvasConnection[] = Array.from({ length: CONNECTIONS }, (_, index) => {
  const from = index % NODES
  const to = index < NODES ? (from + 1) % NODES : (from + COLUMNS + 3) % NODES
  return { id: `connection-${index}`, fromWindowId: `node-${from}`, toWindowId: `node-${to}`, createdAt: '' }
})

/** Ten rows of twenty: the ones in the middle are on the screen. */
export const group: ReadonlySet<string> = new Set(
  windows.flatMap(({ id }, index) => (index % COLUMNS < 20 && Math.floor(index / COLUMNS) < 10 ? [id] : [])),
)
