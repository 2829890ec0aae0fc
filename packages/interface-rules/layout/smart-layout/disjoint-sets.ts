/** Sets of ids that grow together; every id begins as a set of its own. A set is named by one of its ids, its root. */
export class DisjointSets {
  readonly #parents = new Map<string, string>()

  find(id: string): string {
    let root = id
    for (let parent = this.#parents.get(root); parent !== undefined; parent = this.#parents.get(root)) root = parent
    if (root !== id) this.#parents.set(id, root)
    return root
  }

  /** The first id's set keeps its root. */
  join(id: string, joiningId: string): void {
    const root = this.find(id)
    const joiningRoot = this.find(joiningId)
    if (root !== joiningRoot) this.#parents.set(joiningRoot, root)
  }
}
