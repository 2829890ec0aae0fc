import { build, type InlineConfig, type Rollup } from 'vite'

/** The page script as the program's build makes it, for tests that run without one. */
export async function buildPageScript(): Promise<string> {
  const { bridgeBuild }: { bridgeBuild: InlineConfig } = await import(new URL('../../../scripts/build.mjs', import.meta.url).href)
  const outputs = await build({ ...bridgeBuild, build: { ...bridgeBuild.build, write: false } })
  return (outputs as Rollup.RollupOutput[])[0]!.output[0].code
}
