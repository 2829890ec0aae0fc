/**
 * What follows the name when the studio numbers a second file, and when a cloud drive keeps one of two versions. Any other copy is the
 * user's own.
 */
const SPARE_COPY = /^-\d+$|[ck]onfli|競合|冲突|衝突/i

/** For a file whose content was that of the other. */
export function isNamedAsCopy(title: string, name: string): boolean {
  return title === name || (title.startsWith(name) && SPARE_COPY.test(title.slice(name.length)))
}
