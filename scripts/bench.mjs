// Runs every measure in bench/, or those whose names are given. Each is bundled like the program itself
// and prints ratios against the plainest way of doing the same work.
import { readdirSync } from 'node:fs'
import { preparePackages, prepareProgram, run } from './prepare.mjs'

preparePackages({ tests: true })
prepareProgram()
const { build } = await import('vite')
const { mainBuild } = await import('./build.mjs')
const wanted = process.argv.slice(2)
const names = readdirSync('bench').flatMap((file) => (file.endsWith('.ts') ? file.slice(0, -3) : []))
for (const name of names.filter((candidate) => wanted.length === 0 || wanted.includes(candidate))) {
  const output = { outDir: 'dist/bench', emptyOutDir: false, rollupOptions: { output: { entryFileNames: `${name}.js` } } }
  await build({ ...mainBuild, build: { ...mainBuild.build, ...output, ssr: `bench/${name}.ts` } })
  console.log(`\n${name}`)
  run(process.execPath, ['--expose-gc', `dist/bench/${name}.js`])
}
