import type { DocumentVersion, WrittenVersion } from '../../store'

/** What goes back to what, as far as the computers that share a folder have told. */
export class DocumentVersions {
  readonly #written = new Map<string, DocumentVersion>()

  constructor(written: readonly WrittenVersion[]) {
    for (const { hash, version } of written) this.#written.set(hash, joinVersions(this.#written.get(hash) ?? {}, version))
  }

  find(hash: string): DocumentVersion | undefined {
    return this.#written.get(hash)
  }

  /** Whether one has all that went into the other. */
  covers(version: DocumentVersion, other: DocumentVersion): boolean {
    const counts = this.resolve(version)
    return Object.entries(this.resolve(other)).every(([id, count]) => (counts[id] ?? 0) >= count)
  }

  /** Whoever has found a canvas before its writer told of it counts the canvas itself. */
  resolve(version: DocumentVersion): DocumentVersion {
    const counts = new Map(Object.entries(version))
    for (const [id] of counts) {
      const written = this.#written.get(id)
      if (!written) continue
      for (const [writer, count] of Object.entries(written)) counts.set(writer, Math.max(count, counts.get(writer) ?? 0))
    }
    return Object.fromEntries([...counts].filter(([id]) => !this.#written.has(id)))
  }
}

export function joinVersions(version: DocumentVersion, other: DocumentVersion): DocumentVersion {
  const ids = new Set([...Object.keys(version), ...Object.keys(other)])
  return Object.fromEntries([...ids].map((id) => [id, Math.max(version[id] ?? 0, other[id] ?? 0)]))
}
