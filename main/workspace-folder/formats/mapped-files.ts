/** "Shot-2" still is the file of "Shot". */
export function mappedTitleIsUnchanged(sourceTitle: string | undefined, fileTitle: string, desiredTitle: string): boolean {
  const [file, desired] = [fileTitle.normalize('NFKC'), desiredTitle.normalize('NFKC')]
  // A recorded source title decides alone, whatever the file is called now.
  if (sourceTitle !== undefined) return sourceTitle.normalize('NFKC') === desired
  // Numbers start at 2 and have no leading zero: "Shot-2" and "Shot-10" pass, "Shot-1" and
  // "Shot-02" don't.
  return file === desired || (file.startsWith(desired) && /^-([2-9]|[1-9]\d+)$/.test(file.slice(desired.length)))
}
