/** "Clip 7" and "Clip 7 guide"; "Shot 7" in earlier versions. A second one is "Clip 7 (2)". */
const NUMBERED = /^((?:Clip|片段|クリップ|Shot) )(\d+)( 视频| guide| 分镜导板| ガイド)?(?: \(\d+\))?$/u

/** A title that the program has given to a clip or guide board. Nothing for one that is its user's. */
export function readNumberedTitle(title = '') {
  const [, word, number, kind = ''] = NUMBERED.exec(title) ?? []
  return word ? { number: Number(number), withNumber: (other: number) => `${word}${other}${kind}` } : undefined
}
