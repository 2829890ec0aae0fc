/** Tells how many shots are whole of a script whose JSON arrives in pieces, after the `before` that an earlier answer had. */
export function countShots(tell: (count: number) => void, before = 0): (piece: string) => void {
  let count = before
  let depth = 0
  let isText = false
  let isEscaped = false
  /** The last text of the outermost object. Where a list begins, that is its name. */
  let text = ''
  let list = ''
  return (piece) => {
    const known = count
    for (const sign of piece) {
      if (isEscaped) isEscaped = false
      else if (isText) {
        if (sign === '\\') isEscaped = true
        else if (sign === '"') isText = false
        else if (depth === 1) text += sign
      } else if (sign === '"') {
        isText = true
        if (depth === 1) text = ''
      } else if (sign === '{' || sign === '[') {
        if (depth === 1) list = text
        depth += 1
      } else if (sign === '}' || sign === ']') {
        depth -= 1
        if (sign === '}' && depth === 2 && list === 'shots') count += 1
      }
    }
    if (count > known) tell(count)
  }
}
