/** One line of the console on the program's own network traffic. */
export function logNetworkConsole(level: 'info' | 'warn', event: string, fields: Record<string, unknown>): void {
  console[level](`[TovanStudio][network] ${event} ${JSON.stringify(fields)}`)
}
