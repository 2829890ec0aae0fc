// Makes the packages in resources/starter-projects anew, from our own drawings and texts in scripts/starter-project:
//
//   node scripts/make-starter-project.mjs
//
// Nothing of this is needed to build or run the program. Commit the new packages with what you changed.
import { build } from 'vite'
import { mainBuild } from './build.mjs'
import { run } from './prepare.mjs'

const output = { outDir: 'dist/scripts', emptyOutDir: false, rollupOptions: { output: { entryFileNames: 'create-starter-project.js' } } }
await build({ ...mainBuild, build: { ...mainBuild.build, ...output, ssr: 'scripts/starter-project/create-starter-project.ts' } })
for (const language of ['en', 'zh', 'ja']) run(process.execPath, ['dist/scripts/create-starter-project.js', language])
