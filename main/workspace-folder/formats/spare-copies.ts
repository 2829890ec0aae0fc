const CONFLICT = '(?:[ck]onfli|競合|冲突|衝突)'
/** What follows the name when the studio numbers a second file, and when a cloud drive keeps one of two versions. */
const SPARE_COPY = new RegExp(`^-\\d+$|${CONFLICT}`, 'i')
/** So do users call copies of their own: " (1)", " 2", and "-DESKTOP-4F2A" after a computer. */
const PLAIN_COPY = /^ ?\(\d+\)$|^ \d+$|^-[A-Z\d-]+$/i
/** As no word of a name: "(Lan's conflicted copy 2026-05-01)", "（冲突文件）", "_conflict-20260501", ".sync-conflict-…". */
const CONFLICT_COPY = new RegExp(`^\\s?[(（[【].*${CONFLICT}|^[._-].*${CONFLICT}`, 'i')

const matchesAfter = (form: RegExp) => (title: string, name: string) => title.startsWith(name) && form.test(title.slice(name.length))

const isSpareCopy = matchesAfter(SPARE_COPY)
/** For a file whose content was that of the other. Any other copy is the user's own. */
export const isNamedAsCopy = (title: string, name: string) => title === name || isSpareCopy(title, name)
/** For one that also differs from the file of that name as it is now, as only the copies of cloud drives do. */
export const isNamedAsVersion = matchesAfter(PLAIN_COPY)
/** For a file of whose content nothing is known. */
export const isNamedAsConflict = matchesAfter(CONFLICT_COPY)
