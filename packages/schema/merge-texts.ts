/** A paragraph or a sentence, and the line breaks or spaces behind it. */
interface Piece {
  words: string
  end: string
}

/** What one side has in the place of some pieces of the common text. */
interface Edit {
  from: number
  to: number
  pieces: Piece[]
}

/** Settles what both sides have changed. Undefined where it can't. */
type Settle = (common: Piece[], ours: Piece[], theirs: Piece[]) => Piece[] | undefined

const PARAGRAPH_GAP = '\n\n'
const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/**
 * What two writers made of one text while they were apart. Each paragraph is as the one left it who changed it. Where both did, it has
 * the sentences of both, and where both rewrote the same sentence, both paragraphs stay, that of `ours` first. Its lines all end alike, as
 * those of the text in which that was changed.
 */
export function mergeTexts(common: string, ours: string, theirs: string): string {
  if (ours === common || ours === theirs) return theirs
  if (theirs === common) return ours
  const lineEnds = [ours, theirs, common].map((text) => /\r?\n/.exec(text)?.[0]).filter((end) => end !== undefined)
  const lineEnd = lineEnds.find((end) => end !== lineEnds.at(-1)) ?? lineEnds[0] ?? '\n'
  const [base, one, other] = [common, ours, theirs].map((text) => text.replaceAll('\r\n', '\n')) as [string, string, string]
  const merged = mergeLines(base, one, other)
  return lineEnd === '\n' ? merged : merged.replaceAll('\n', lineEnd)
}

function mergeLines(common: string, ours: string, theirs: string): string {
  if (ours === common || ours === theirs) return theirs
  if (theirs === common) return ours
  const [base, one, other] = [common, ours, theirs].map((text) => (text.match(/[^\r\n]*[\r\n]*/g) ?? []).filter(Boolean).map(readPiece))
  return join(mergePieces(base!, one!, other!, settleParagraphs)!, PARAGRAPH_GAP) + (one!.at(-1)?.end ?? '')
}

function mergePieces(common: Piece[], ours: Piece[], theirs: Piece[], settle: Settle): Piece[] | undefined {
  const sides = [ours, theirs].map((side) => ({ side, pairs: findCommon(common, side) }))
  const [own, others] = sides.map(({ side, pairs }) => listEdits(common, side, pairs)) as [Edit[], Edit[]]
  const kept = common.map((piece, index) => {
    const ends = sides.map(({ side, pairs }) => side[pairs.get(index) ?? -1]?.end ?? piece.end)
    return { ...piece, end: ends.find((end) => end !== piece.end) ?? piece.end }
  })
  const merged: Piece[] = []
  let place = 0
  while (own[0] || others[0]) {
    const [first] = [own[0], others[0]]
      .filter((edit) => edit !== undefined)
      .sort((one, other) => one.from - other.from || one.to - other.to)
    const range = { from: first!.from, to: first!.to }
    const taken = [own, others].map((): Edit[] => [])
    for (let isGrowing = true; isGrowing; ) {
      isGrowing = false
      for (const [index, edits] of [own, others].entries()) {
        if (!edits[0] || !isSamePlace(edits[0], range)) continue
        range.to = Math.max(range.to, edits[0].to)
        taken[index]!.push(edits.shift()!)
        isGrowing = true
      }
    }
    const versions = taken.map((edits) => applyEdits(kept, edits, range)) as [Piece[], Piece[]]
    const changed = taken.findIndex((edits) => edits.length === 0)
    const settled = changed < 0 ? settle(kept.slice(range.from, range.to), ...versions) : versions[1 - changed]
    if (!settled) return undefined
    const [lead, otherLead] = sides.map(({ side, pairs }) => side[pairs.get(range.from - 1) ?? -1]?.end)
    const isBothAdded = changed < 0 && range.from === range.to && lead === otherLead
    merged.push(...kept.slice(place, range.from), ...(isBothAdded ? closeSeam(settled, versions[0].at(-1), lead) : settled))
    place = range.to
  }
  return [...merged, ...kept.slice(place)]
}

/** What both have added to the same list or verse has no more between it than what each has before it. */
function closeSeam(pieces: Piece[], last: Piece | undefined, end: string | undefined): Piece[] {
  return pieces.map((piece, index) => (piece === last && end && index < pieces.length - 1 ? { ...piece, end } : piece))
}

/** Where each was changed into one, they are paired. Else what is new on either side stays, in its order. */
function settleParagraphs(common: Piece[], ours: Piece[], theirs: Piece[]): Piece[] {
  if (common.length > 0 && common.length === ours.length && common.length === theirs.length) {
    return common.flatMap((piece, index) => settleParagraph(piece, ours[index]!, theirs[index]!))
  }
  const rebroken = common.length > 0 ? mergeBreaks(common, ours, theirs) : undefined
  if (rebroken) return rebroken
  const known = readWords(common)
  const withoutDeleted = (side: Piece[], other: Set<string>) => side.filter(({ words }) => other.has(words) || !known.has(words))
  const [own, others] = [withoutDeleted(ours, readWords(theirs)), withoutDeleted(theirs, readWords(ours))]
  const ownWords = readWords(own)
  const pairs = [...findCommon(own, others)]
  const places = new Set(pairs.map(([, place]) => place))
  // What both have, but not in the same order, stands where `ours` has it.
  const rest = others.filter((piece, place) => places.has(place) || !ownWords.has(piece.words))
  const shared = pairs.map(([index]) => own[index]!)
  return mergePieces(shared, own, rest, (_, one, other) => addPieces(one, other, common))!
}

/** One may have split or joined paragraphs in which the other has changed a sentence. Who deletes a sentence may mean its paragraph. */
function mergeBreaks(common: Piece[], ours: Piece[], theirs: Piece[]): Piece[] | undefined {
  const usual = [...common, ...ours, ...theirs].find(({ end }) => end !== '')?.end ?? PARAGRAPH_GAP
  const [base, one, other] = [common, ours, theirs].map((paragraphs) =>
    paragraphs.flatMap(({ words, end }) => readSentences({ words, end: end || usual })),
  ) as [Piece[], Piece[], Piece[]]
  const isShortened = [one, other].some((side) => listEdits(base, side, findCommon(base, side)).some(({ pieces }) => pieces.length === 0))
  const merged = isShortened ? undefined : mergePieces(base, one, other, settleSentences)
  return merged && joinSentences(merged)
}

function joinSentences(pieces: Piece[]): Piece[] {
  const paragraphs: Piece[] = []
  for (const { words, end } of pieces) {
    const last = paragraphs.at(-1)
    if (last && !/[\r\n]/.test(last.end)) paragraphs.splice(-1, 1, { words: last.words + last.end + words, end })
    else paragraphs.push({ words, end })
  }
  return paragraphs
}

function settleParagraph(common: Piece, ours: Piece, theirs: Piece): Piece[] {
  if (ours.words === common.words) return [theirs]
  if (theirs.words === common.words) return [ours]
  const [base, one, other] = [common, ours, theirs].map(({ words }) => readSentences({ words, end: '' }))
  const merged = mergePieces(base!, one!, other!, settleSentences)
  return merged ? [{ words: join(merged, ''), end: ours.end }] : addPieces([ours], [theirs])
}

/** A sentence that both rewrote can't be settled. */
const settleSentences: Settle = (rewritten, ours, theirs) => (rewritten.length === 0 ? addPieces(ours, theirs) : undefined)

/** The last one has the end of its paragraph. */
function readSentences({ words, end }: Piece): Piece[] {
  const pieces = [...sentences.segment(words)].map(({ segment }) => readPiece(segment))
  return pieces.map((piece, index) => (index < pieces.length - 1 ? piece : { ...piece, end }))
}

/**
 * What one side has only begun to write and the other has gone on with stands there once. The beginning of a paragraph that was in
 * `common` was split off.
 */
function addPieces(ours: Piece[], theirs: Piece[], common: Piece[] = []): Piece[] {
  const isBegun = ({ words }: Piece, other: Piece[]) =>
    other.some((piece) => piece.words !== words && piece.words.startsWith(words)) && !common.some((piece) => piece.words.startsWith(words))
  const ownWords = readWords(ours)
  const added = theirs.filter((piece) => !ownWords.has(piece.words) && !isBegun(piece, ours))
  return [...ours.filter((piece) => !isBegun(piece, theirs)), ...added]
}

const isSamePlace = (edit: Edit, { from, to }: { from: number; to: number }) =>
  (edit.from < to && edit.to > from) || (edit.from === from && edit.to === to)

function applyEdits(common: Piece[], edits: Edit[], { from, to }: { from: number; to: number }): Piece[] {
  let place = from
  const applied = edits.flatMap((edit) => {
    const kept = common.slice(place, edit.from)
    place = edit.to
    return [...kept, ...edit.pieces]
  })
  return [...applied, ...common.slice(place, to)]
}

function listEdits(common: Piece[], side: Piece[], pairs: ReadonlyMap<number, number>): Edit[] {
  const edits: Edit[] = []
  let [from, start] = [0, 0]
  for (const [to, end] of [...pairs, [common.length, side.length] as const]) {
    if (to > from || end > start) edits.push({ from, to, pieces: side.slice(start, end) })
    ;[from, start] = [to + 1, end + 1]
  }
  return edits
}

/**
 * Which pieces of the one list stand in the other, in their order. What is alike at both ends goes together, then what each has only
 * once, and the same between those.
 */
function findCommon(before: Piece[], after: Piece[]): Map<number, number> {
  const pairs: [number, number][] = []
  const ranges = [{ from: 0, to: before.length, start: 0, end: after.length }]
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    let { from, to, start, end } = range
    const isAlike = (one: number, other: number) => before[one]!.words === after[other]!.words
    for (; from < to && start < end && isAlike(from, start); from++, start++) pairs.push([from, start])
    for (; from < to && start < end && isAlike(to - 1, end - 1); to--, end--) pairs.push([to - 1, end - 1])
    const places = indexUnique(after, start, end)
    const shared = [...indexUnique(before, from, to)].flatMap(([words, one]) => {
      const other = places.get(words)
      return other === undefined ? [] : [[one, other] as const]
    })
    for (const [one, other] of listRising(shared)) {
      pairs.push([one, other])
      ranges.push({ from, to: one, start, end: other })
      ;[from, start] = [one + 1, other + 1]
    }
    if (shared.length > 0) ranges.push({ from, to, start, end })
  }
  return new Map(pairs.sort(([one], [other]) => one - other))
}

function indexUnique(pieces: Piece[], from: number, to: number): Map<string, number> {
  const places = new Map<string, number>()
  const repeated = new Set<string>()
  for (let place = from; place < to; place++) {
    const { words } = pieces[place]!
    if (places.has(words)) repeated.add(words)
    places.set(words, place)
  }
  for (const words of repeated) places.delete(words)
  return places
}

/** The most pairs of which each comes after the one before it on both sides. */
function listRising(pairs: (readonly [number, number])[]): (readonly [number, number])[] {
  /** The pair with the lowest end of all rows of each length, and the one before each in its row. */
  const last: number[] = []
  const previous: (number | undefined)[] = []
  for (const [index, [, place]] of pairs.entries()) {
    let [low, high] = [0, last.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (pairs[last[middle]!]![1] < place) low = middle + 1
      else high = middle
    }
    previous[index] = last[low - 1]
    last[low] = index
  }
  const rising: (readonly [number, number])[] = []
  for (let index = last.at(-1); index !== undefined; index = previous[index]) rising.unshift(pairs[index]!)
  return rising
}

const readWords = (pieces: Piece[]) => new Set(pieces.map(({ words }) => words))

function readPiece(text: string): Piece {
  const words = text.trimEnd()
  return { words, end: text.slice(words.length) }
}

/** Without what is behind the last one. Who adds there has a break before it that the others lack. */
function join(pieces: Piece[], gap: string): string {
  const usual = pieces.find(({ end }) => end !== '')?.end ?? gap
  return pieces.map(({ words, end }, index) => words + (index < pieces.length - 1 ? end || usual : '')).join('')
}
