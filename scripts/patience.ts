// Set up for every test: vi.waitFor and vi.waitUntil wait as long as expect.poll does, where they would give up after a second.
import { vi } from 'vitest'
import { PATIENCE_MS } from './patience-ms'

type Options = number | { timeout?: number; interval?: number }

const patiently = (options: Options = {}) => ({ timeout: PATIENCE_MS, ...(typeof options === 'number' ? { timeout: options } : options) })
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options) => waitFor(callback, patiently(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options))
