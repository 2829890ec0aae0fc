import {
  $createRangeSelection,
  $getRoot,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  type ElementNode,
  type LexicalNode,
  type PointType,
} from 'lexical'
import { unchangedEnds } from '#schema/carry-change'

/** What was typed while another writer changed the same text: both stay. */
export function carryTyping(before: string, typed: string, changed: string): string {
  const [start, end] = unchangedEnds(before, typed)
  const [from, to] = [start, before.length - end].map((place) => carryPlace(place, before, changed)) as [number, number]
  return changed.slice(0, from) + typed.slice(start, typed.length - end) + changed.slice(Math.max(from, to))
}

/** Replaces the whole text, after which the caret stands at the same words as before. Only inside an update of the editor. */
export function keepCaret(before: string, after: string, replace: () => void): void {
  const selection = $getSelection()
  const places = $isRangeSelection(selection) ? [selection.anchor, selection.focus].map(readPlace) : []
  replace()
  const [anchor, focus] = places.map((place) => carryPlace(place, before, after))
  if (anchor === undefined || focus === undefined) return
  const next = $createRangeSelection()
  setPlace(next.anchor, anchor)
  setPlace(next.focus, focus)
  $setSelection(next)
}

/** A place is counted in characters from the text's beginning. What changed before it takes it along. */
function carryPlace(place: number, before: string, after: string): number {
  const [start, end] = unchangedEnds(before, after)
  if (place <= start) return place
  return place >= before.length - end ? place + after.length - before.length : Math.min(place, after.length - end)
}

function readPlace(point: PointType): number {
  const node = point.getNode()
  const line = node.getTopLevelElement()
  const linesBefore = line ? line.getPreviousSiblings() : $getRoot().getChildren().slice(0, point.offset)
  const placeInLine = $isTextNode(node)
    ? countCharacters(node.getPreviousSiblings()) + point.offset
    : countCharacters(line?.getChildren().slice(0, point.offset) ?? [])
  return countCharacters(linesBefore) + linesBefore.length + placeInLine
}

const countCharacters = (nodes: readonly LexicalNode[]) => nodes.reduce((sum, node) => sum + node.getTextContentSize(), 0)

function setPlace(point: PointType, place: number): void {
  let rest = place
  for (const line of $getRoot().getChildren()) {
    const size = line.getTextContentSize()
    if (rest <= size) return $isElementNode(line) ? setPlaceInLine(point, line, rest) : undefined
    rest -= size + 1
  }
}

/** Beside texts a line may have chips, in which there is no place. */
function setPlaceInLine(point: PointType, line: ElementNode, place: number): void {
  let rest = place
  for (const [index, node] of line.getChildren().entries()) {
    const size = node.getTextContentSize()
    if ($isTextNode(node) && rest <= size) return point.set(node.getKey(), rest, 'text')
    if (rest < size) return point.set(line.getKey(), index, 'element')
    rest -= size
  }
  point.set(line.getKey(), line.getChildrenSize(), 'element')
}
