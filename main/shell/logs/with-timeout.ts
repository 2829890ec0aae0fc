/** Fails when the task takes longer than the limit. The task itself goes on, and nobody hears of its end. */
export async function withTimeout<Result>(task: Promise<Result>, limitMs: number, description: string): Promise<Result> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${description} timed out after ${limitMs} ms.`)), limitMs)
  })
  try {
    return await Promise.race([task, limit])
  } finally {
    clearTimeout(timer)
  }
}
