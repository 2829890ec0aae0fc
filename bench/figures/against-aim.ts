/** A figure beside the most that it should be, such as "1.27 (aim 1.2, MISSED)". */
export function againstAim(figure: number, aim: number | undefined, unit = ''): string {
  const digits = Number.isInteger(figure) || figure >= 100 ? 0 : 2
  const text = `${figure.toFixed(digits)}${unit}`
  return aim === undefined ? text : `${text} (aim ${aim}${unit}${figure > aim ? ', MISSED' : ''})`
}
