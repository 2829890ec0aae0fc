/** What the real service would have taken money for. */
export interface Charge {
  service: string
  /** The step that did the paid work. */
  step: string
  model: string
  amount: number
  unit: 'tokens' | 'images' | 'seconds' | 'credits'
  taskId?: string
}

export class Ledger {
  readonly charges: Charge[] = []
  readonly #onCharge: ((charge: Charge) => void) | undefined

  constructor(onCharge?: (charge: Charge) => void) {
    this.#onCharge = onCharge
  }

  record(charge: Charge): void {
    this.charges.push(charge)
    this.#onCharge?.(charge)
  }

  /** The charges that have all of these values. */
  of(wanted: Partial<Charge>): Charge[] {
    return this.charges.filter((charge) => Object.entries(wanted).every(([key, value]) => charge[key as keyof Charge] === value))
  }
}
