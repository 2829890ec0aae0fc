import type { StdioOptions } from 'node:child_process'

export function runTests(args: readonly string[], options?: { launcher?: readonly string[]; stdio?: StdioOptions }): Promise<number>
