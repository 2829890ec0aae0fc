/*
 * Builds small canvas documents from text lines or from a seeded number sequence, and checks which
 * nodes are taken as one production and where the layout puts them. Grouping is tested on the
 * units, links and components directly, position on the result of createSmartCanvasLayout.
 * Expected coordinates are mostly computed from the node sizes and the gap constants, so a change
 * to either shifts both sides of such a comparison. The last test gives up exact positions and
 * checks one rule on sixty generated documents: no two top-level boxes intersect.
 */
import { describe, expect, test } from 'vitest'
import type { CanvasConnection, CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { createSampleConnection, createSampleDocument, createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { rectsIntersect } from '../canvas-selection'
import { createSmartCanvasLayout } from './create-smart-canvas-layout'
import { createLayoutUnits, listUnitLinks, resolveTargetWindowIds } from './layout-units'
import { ITEM_GAP, STAGE_GAP } from './smart-layout-gaps'
import { createWorkflowComponents } from './workflow-components'

/**
 * Width and height by node type. The keys also serve as the vocabulary of draw and as the list of
 * types for the generated documents, so adding a key changes which documents the seeded test
 * builds.
 */
const SIZES: Record<string, [number, number]> = {
  'text-editor': [320, 320],
  script: [569, 569],
  'world-asset': [262, 262],
  'image-generation': [569, 320],
  'video-generation': [569, 320],
  composition: [569, 320],
  audio: [320, 180],
}

/** "script a" is a script node; "script a > video b" connects two. Nodes stand in the order in which they are named. */
function draw(...lines: string[]): CanvasDocument {
  const windows = new Map<string, CanvasWindow>()
  const connections: CanvasConnection[] = []
  for (const line of lines) {
    const ids = line.split(' > ')
    for (const id of ids) {
      // The first word of a name selects the type whose key begins with it: "image a" becomes
      // image-generation at 569 by 320. A word that begins no key, as in "other x", gives the type
      // other at 300 by 300.
      const type = Object.keys(SIZES).find((known) => known.startsWith(id.split(' ')[0]!)) ?? 'other'
      const [width, height] = SIZES[type] ?? [300, 300]
      // A name that comes up again refers to the node already made. The size is read before the
      // insertion, so the first node stands at x 0, the second at 700, the third at 1400.
      if (!windows.has(id)) windows.set(id, createSampleWindow({ id, type, x: windows.size * 700, width, height }))
    }
    // The slice drops the first name, so the index points at the predecessor: for "a > b > c" it
    // yields a to b, then b to c. The number of connections so far serves as a distinct id.
    for (const [index, id] of ids.slice(1).entries())
      connections.push(createSampleConnection(ids[index]!, id, { id: String(connections.length) }))
  }
  return createSampleDocument([...windows.values()], { connections })
}

function findWorkflows(document: CanvasDocument) {
  const units = createLayoutUnits(document, resolveTargetWindowIds(document, { kind: 'canvas' }), true)
  return createWorkflowComponents(units, listUnitLinks(units, document.connections))
}

/**
 * Names are sorted within a component, so the expected lists are alphabetical, while the order of
 * the components themselves is still checked.
 */
const listMembers = (document: CanvasDocument) =>
  findWorkflows(document).map(({ units }) => units.flatMap(({ windowIds }) => windowIds).sort())

/**
 * Without a ratio, undefined is passed on and the layout uses its default. The lookup asserts that
 * the node exists, so a misspelt name shows up as undefined at the place of use.
 */
function arrange(document: CanvasDocument, targetAspectRatio?: number) {
  const layout = createSmartCanvasLayout(document, { kind: 'canvas' }, { targetAspectRatio })
  return { ...layout, at: (id: string) => layout.document.windows.find((window) => window.id === id)! }
}

describe('what belongs together', () => {
  // Nodes that belong to no production are missing from the expected lists, as image b and text c
  // are in the first case.
  const cases = [
    { name: 'a script alone is a production, a picture is not', lines: ['script a', 'image b', 'text c'], expected: [['script a']] },
    {
      name: 'a reference belongs to the pictures made with it',
      lines: ['world m > image a', 'world m > image b', 'world m > image c'],
      expected: [['image a', 'image b', 'image c', 'world m']],
    },
    {
      name: 'but never joins what is made with it when that is more than three',
      lines: ['script s > video a', ...['a', 'b', 'c', 'd'].map((id) => `world m > image ${id}`), 'image a > video z'],
      expected: [
        ['script s', 'video a'],
        ['image a', 'image b', 'image c', 'image d', 'video z', 'world m'],
      ],
    },
    {
      name: 'what leads to a script joins it link by link',
      lines: ['other x > other y > other z', 'image a > script s', 'other z > image a'],
      expected: [['image a', 'other x', 'other y', 'other z', 'script s']],
    },
  ]
  for (const { name, lines, expected } of cases) test(name, () => expect(listMembers(draw(...lines))).toEqual(expected))

  // Both scripts get the shared references and as many of their own, so each list has shared + own
  // entries. With 2 and 3 that is 2 / 5 = 0.4, just enough; with 2 and 4 it is 0.33, too little.
  // With 1 and 0 the part is 1, but the minimum of two shared references is missed.
  const share = (shared: number, own: number) =>
    ['a', 'b'].flatMap((script) => [
      ...Array.from({ length: shared }, (_, index) => `world ${index} > script ${script}`),
      ...Array.from({ length: own }, (_, index) => `world ${script}${index} > script ${script}`),
    ])
  const alignments = [
    { name: 'two of five shared references', lines: share(2, 3), aligned: true },
    { name: 'two of six', lines: share(2, 4), aligned: false },
    { name: 'one shared reference', lines: share(1, 0), aligned: false },
  ]
  for (const { name, lines, aligned } of alignments) {
    test(`${name} ${aligned ? 'align' : "don't align"} scripts`, () => {
      const groups = findWorkflows(draw(...lines)).map(({ alignmentGroupId }) => alignmentGroupId)
      // Sharing references must align two productions without merging them into one.
      expect(groups).toHaveLength(2)
      // Two productions without an alignment group both have undefined, which would compare as
      // equal without the first condition.
      expect(groups[0] !== undefined && groups[0] === groups[1]).toBe(aligned)
    })
  }

  test('connections that go round in a circle still give columns', () => {
    const [workflow] = findWorkflows(draw('image a > image b > image c > image a'))
    expect([...workflow!.columnByUnitId.values()]).toEqual([3, 4, 5])
  })
})

describe('where it goes', () => {
  test('a production reads from left to right, with its references beside the script', () => {
    // The video is named first and the text after it, so drawing order alone would not put the
    // columns in the expected order.
    const { at } = arrange(draw('video v > composition c', 'script s > video v', 'text t > script s', 'world m > script s'))
    const [text, script, video, composition, reference] = ['text t', 'script s', 'video v', 'composition c', 'world m'].map(at)
    expect([script!.x, video!.x, composition!.x]).toEqual([
      text!.x + 320 + STAGE_GAP,
      script!.x + 569 + STAGE_GAP,
      video!.x + 569 + STAGE_GAP,
    ])
    // The reference ends one STAGE_GAP before the script, flush with the right edge of the text:
    // with the text at 0 the script is at 480 and the reference at 480 - 160 - 262 = 58.
    expect(reference).toMatchObject({ x: script!.x - STAGE_GAP - 262, y: text!.y + 320 + ITEM_GAP })
  })

  test('the pictures of a long script make no tower', () => {
    const pictures = Array.from({ length: 24 }, (_, index) => `image ${index}`)
    const { at } = arrange(draw(...pictures.map((id) => `script s > ${id}`)))
    const [first, last] = [at('image 0'), at('image 23')]
    // In a single column the last picture would stand 23 × 384 = 8832 below the first; the limit
    // here is 2304.
    expect(last.y - first.y).toBeLessThan(6 * (320 + ITEM_GAP))
    expect(last.x).toBeGreaterThan(first.x)
  })

  test('a reference stands at most 200 below the top of its script', () => {
    const { at } = arrange(draw('world m > script s', 'text loose'))
    expect(at('world m').y - at('script s').y).toBe(200)
  })

  test('scripts with the same cast stand on one line', () => {
    const { at } = arrange(
      draw('text t > script a', 'world m > script a', 'world n > script a', 'world m > script b', 'world n > script b', 'script c'),
    )
    expect(at('script a').x).toBe(at('script b').x)
    expect(at('script a').x).not.toBe(at('script c').x)
  })

  test('connected nodes face each other', () => {
    const { at } = arrange(
      draw(
        'image a',
        'image b',
        'video y',
        'video z',
        'image a > video z',
        'image b > video y',
        'text t > script s > video y',
        'script s > video z',
      ),
    )
    // Either order is accepted as long as both sides agree, since the links a to z and b to y
    // cross when just one side is turned round.
    expect(at('image a').y < at('image b').y).toBe(at('video z').y < at('video y').y)
  })

  test('the shape stays between narrow and wide', () => {
    const pictures = draw(...Array.from({ length: 60 }, (_, index) => `script ${index}`))
    const place = (targetAspectRatio?: number) => arrange(pictures, targetAspectRatio).document.windows
    expect(place(0.1)).toEqual(place(1.2))
    expect(place(9)).toEqual(place(2.4))
    expect(place()).toEqual(place(16 / 9))
    // Without this, a layout that ignored the ratio would pass the comparisons above.
    expect(place(1.2)).not.toEqual(place(2.4))
  })

  test('a group moves with its members, and what is arranged already stays', () => {
    const document = draw('script s', 'image a', 'image b', 'text t')
    const [, a, b] = document.windows
    // The changed y is on a copy handed to the group helper; image b in the document keeps its own
    // y, which the offsets below are computed from.
    document.groups = [createSampleGroup('pair', [a!, { ...b!, y: 50 }])]
    const first = arrange(document)
    expect(first.movedGroupIds).toEqual(['pair'])
    const [group] = first.document.groups
    expect(group!.updatedAt).not.toBe(document.groups[0]!.updatedAt)
    expect(at(first, 'image a')).toEqual([a!.x - document.groups[0]!.x, a!.y - document.groups[0]!.y])
    expect(at(first, 'image b')).toEqual([b!.x - document.groups[0]!.x, b!.y - document.groups[0]!.y])
    const second = arrange(first.document)
    expect(second).toMatchObject({ changed: false, movedWindowIds: [], movedGroupIds: [] })
    // Compares identity: when nothing moves, the same document object comes back, not an equal
    // copy.
    expect(second.document).toBe(first.document)

    function at({ document: { groups, windows } }: typeof first, id: string) {
      const window = windows.find((candidate) => candidate.id === id)!
      return [window.x - groups[0]!.x, window.y - groups[0]!.y]
    }
  })

  test('a selection leaves groups alone and keeps clear of what stays', () => {
    const document = draw('image a', 'image b', 'image c', 'image d', 'image e')
    const [, b, c, d, e] = document.windows
    // Puts a, b and c on top of each other, so the selected a and b must be separated and also get
    // away from c, which stays.
    Object.assign(b!, { x: 0, y: 10 })
    Object.assign(c!, { x: 100, y: 100 })
    document.groups = [createSampleGroup('pair', [d!, e!])]
    const select = (...windowIds: string[]) => createSmartCanvasLayout(document, { kind: 'selection', windowIds })
    // Grouped nodes drop out of a selection, which leaves image a as the single target.
    expect(select('image a', 'image d', 'image e').document).toBe(document)
    const { movedWindowIds, movedGroupIds, document: arranged } = select('image a', 'image b', 'image d')
    expect(movedGroupIds).toEqual([])
    expect(movedWindowIds).toEqual(['image a', 'image b'])
    const moved = arranged.windows.slice(0, 2)
    expect(moved.some((window) => [c!, document.groups[0]!].some((fixed) => rectsIntersect(window, fixed)))).toBe(false)
    // Getting clear of obstacles happens in whole steps of 96. A negative multiple leaves a
    // remainder of -0, which toEqual tells apart from 0, hence Math.abs.
    expect([moved[0]!.x, moved[0]!.y].map((value) => Math.abs(value % 96))).toEqual([0, 0])
  })
})

test('nothing ever covers anything else', () => {
  // A fixed seed gives the same sixty documents on each run, so a failing round can be repeated.
  // Adding or reordering a call to random changes the documents after it.
  let seed = 1
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const types = [...Object.keys(SIZES), 'other']
  for (let round = 0; round < 60; round += 1) {
    const windows = Array.from({ length: 2 + random(40) }, (_, index) => {
      const place = { x: random(4000), y: random(3000), width: 100 + random(900), height: 100 + random(900) }
      return createSampleWindow({ id: `${index}`, type: types[random(types.length)], ...place })
    })
    // Both ends may be the same node, and a pair may occur twice, so self-links and duplicates are
    // covered too.
    const pick = () => windows[random(windows.length)]!.id
    const connections = Array.from({ length: random(60) }, () => createSampleConnection(pick(), pick()))
    // The slices begin at 0 and 4 and hold at most three nodes, so the groups cannot share a
    // member. Either may be empty and is then filtered out.
    const groups = [createSampleGroup('first', windows.slice(0, random(4))), createSampleGroup('second', windows.slice(4, 4 + random(4)))]
    const { document } = arrange(
      createSampleDocument(windows, { connections, groups: groups.filter(({ windowIds }) => windowIds.length > 0) }),
    )
    // Members lie within the box of their group and would count as covering it, so the group
    // stands for them.
    const grouped = new Set(document.groups.flatMap(({ windowIds }) => windowIds))
    const boxes = [...document.groups, ...document.windows.filter(({ id }) => !grouped.has(id))]
    const covered = boxes.flatMap((box, index) => boxes.slice(index + 1).filter((other) => rectsIntersect(box, other)))
    expect(covered, `round ${round}`).toEqual([])
  }
})
