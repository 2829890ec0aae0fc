/** A full stop behind them ends no sentence. So it is with the initials of a name. */
const ABBREVIATED = 'Mrs?|Ms|Mx|Messrs|Dr|St|Mme|Mlle|Prof|Rev|Hon|Capt|Col|Gen|Maj|Sgt|Lt|Cpl|Jr|Sr|[A-Z]'

/** For patterns in which letter case counts. */
export const ABBREVIATED_NAME_PART = `\\b(?:${ABBREVIATED})\\.`

const CLAUSE_END = new RegExp(`(?:[;，；。]|,(?!\\d)|(?<!\\b(?:${ABBREVIATED}))\\.(?!\\d))+`, 'u')

/** What a text says, piece by piece, without the marks between them: "Mrs. Pike waits, 1.5 m away." says two things. */
export function splitClauses(text: string | undefined): string[] {
  const clauses = (text ?? '').split(CLAUSE_END).map((clause) => clause.trim())
  return clauses.filter(Boolean)
}

/** Where its clauses end, those of a Japanese text and the items of a Chinese list as well. */
export function findClauseEnds(text: string): number[] {
  return [...text.matchAll(new RegExp(`${CLAUSE_END.source}|、`, 'gu'))].map(({ index }) => index)
}
