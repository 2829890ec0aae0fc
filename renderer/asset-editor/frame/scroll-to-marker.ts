/** Brings the line with the marker to the top of the field. A text area tells no positions, so a copy of it is measured. */
export function scrollTextareaToMarker(textarea: HTMLTextAreaElement, marker: string): void {
  const index = textarea.value.indexOf(marker)
  if (index < 0) return
  const { wordBreak, fontFamily, fontSize, fontWeight, letterSpacing, lineHeight, padding, paddingTop } = getComputedStyle(textarea)
  const copy = document.createElement('div')
  Object.assign(
    copy.style,
    { wordBreak, fontFamily, fontSize, fontWeight, letterSpacing, lineHeight, padding },
    {
      position: 'fixed',
      left: '-10000px',
      visibility: 'hidden',
      boxSizing: 'border-box',
      width: `${textarea.clientWidth}px`,
      whiteSpace: 'pre-wrap',
      overflowWrap: 'break-word',
    },
  )
  const mark = Object.assign(document.createElement('span'), { textContent: marker })
  copy.append(textarea.value.slice(0, index), mark)
  document.body.append(copy)
  textarea.scrollTop = Math.max(0, mark.offsetTop - (Number.parseFloat(paddingTop) || 0))
  copy.remove()
}
