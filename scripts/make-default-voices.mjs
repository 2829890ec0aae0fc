// Makes the recordings of the built-in voices anew, from the lines in the voice manifest, and writes their hashes into it:
//
//   apt-get install espeak-ng flite praat ffmpeg
//   node scripts/make-default-voices.mjs
//
// Nothing of this is needed to build or run the program. The same versions of the tools give the same files.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const manifestPath = join(root, 'packages/schema/production/voices/voice-manifest.json')

// No room and no echo: a generator that takes a recording as its reference would copy them.
const WARM = 'equalizer=f=220:t=q:w=1:g=2,equalizer=f=5000:t=q:w=1:g=-2'
const DARK = 'equalizer=f=140:t=q:w=1:g=3,highshelf=f=5000:g=-3'
const BRIGHT = 'equalizer=f=250:t=q:w=1:g=-2,equalizer=f=3000:t=q:w=1:g=3'
const SHOUT = 'acompressor=threshold=0.1:ratio=4:attack=4:release=60:makeup=2,equalizer=f=1800:t=q:w=1:g=4,equalizer=f=180:t=q:w=1:g=-3'
const ROUGH = 'tremolo=f=68:d=0.14'
const FRAIL = 'vibrato=f=5.5:d=0.1,tremolo=f=6:d=0.2,highshelf=f=4800:g=-2'

/**
 * Per voice: the synthesiser's voice, the median pitch in hertz, how lively the melody is (1 as synthesised), how small
 * the speaker sounds (1 as synthesised, less for a larger body), how long the line takes (1 as synthesised), and filters.
 */
const RECIPES = {
  少女: ['f5', 232, 1.1, 1.06, 0.74],
  '少女-2': ['f2', 218, 1.0, 1.08, 0.78, WARM],
  冯玉蝉: ['Annie', 262, 1.35, 1.0, 0.62, SHOUT],
  沈砚秋: ['f3', 188, 0.85, 0.98, 0.84, DARK],
  霍青鸾: ['belinda', 196, 1.25, 0.91, 0.72, `${BRIGHT},${ROUGH}`],
  温柔母亲: ['f4', 202, 1.2, 0.95, 0.62, WARM],
  小女孩: ['f2', 318, 1.3, 1.24, 0.7],
  欧美温柔女声: ['slt', 186, 1.2, 1.0, 1.14, WARM],
  '欧美温柔女声-2': ['slt', 222, 1.6, 1.05, 0.98, WARM],
  欧美御姐: ['slt', 164, 1.3, 0.94, 1.08, DARK],
  欧美中年女: ['slt', 148, 0.9, 0.89, 1.04, BRIGHT],
  男主: ['m7', 106, 1.1, 0.97, 0.8, WARM],
  青年男: ['m3', 128, 0.95, 1.02, 0.7, BRIGHT],
  少年男: ['m3', 192, 1.4, 1.13, 0.68],
  邪恶怪物: ['slt', 62, 1.5, 0.7, 1.24, `${BRIGHT},tremolo=f=31:d=0.2`],
  中年男: ['Lee', 118, 1.05, 0.99, 0.76, WARM],
  '中年男-2': ['m7', 98, 0.9, 0.93, 0.82],
  '中年男-3': ['Denis', 124, 1.15, 0.96, 0.68, BRIGHT],
  '中年男-4': ['m7', 80, 0.8, 0.88, 0.88, DARK],
  '中年男-5': ['Lee', 88, 0.95, 0.9, 0.72, DARK],
  '中年男-6': ['Denis', 112, 0.9, 0.92, 0.92, FRAIL],
  欧美男: ['rms', 90, 0.75, 0.96, 1.16, DARK],
  '欧美男-2': ['rms', 128, 1.8, 1.03, 0.9, BRIGHT],
  '欧美男-3': ['awb', 152, 1.5, 1.0, 0.88, SHOUT],
  '欧美男-4': ['slt', 116, 1.2, 0.82, 0.98, ROUGH],
  '欧美男-5': ['rms', 108, 1.3, 1.0, 0.98],
  '欧美男-6': ['slt', 102, 1.0, 0.79, 1.06, WARM],
  '欧美男-7': ['rms', 96, 0.7, 1.05, 0.94, BRIGHT],
  '欧美男-8': ['rms', 120, 0.9, 1.11, 0.88, SHOUT],
  '欧美男-9': ['awb', 114, 1.2, 0.93, 1.06, WARM],
  '欧美男-10': ['slt', 148, 1.8, 0.85, 0.98, SHOUT],
  欧美青年男: ['awb', 144, 1.3, 1.1, 0.96],
  欧美中年男: ['slt', 126, 1.8, 0.8, 0.96, `${SHOUT},${ROUGH}`],
  '欧美中年男-2': ['awb', 100, 0.7, 1.0, 0.92],
  '欧美中年男-3': ['rms', 114, 1.5, 0.95, 1.0, SHOUT],
  '欧美中年男-4': ['slt', 82, 0.8, 0.75, 1.14, DARK],
  '欧美中年男-5': ['rms', 100, 1.6, 0.95, 1.04, WARM],
  '欧美中年男-6': ['rms', 90, 1.5, 0.97, 1.2, BRIGHT],
  '欧美中年男-7': ['rms', 82, 1.1, 0.97, 1.08, DARK],
}

const ENGLISH_VOICES = ['slt', 'rms', 'awb']

/** Tones that change beside other tones, which the synthesiser reads as the dictionary has them. */
const SPOKEN = [
  ['一直', 'yi4直'],
  ['一路', 'yi2路'],
  ['一个', 'yi2个'],
  ['一夜', 'yi2夜'],
  ['一笔', 'yi4笔'],
  ['了一步', '了yi2步'],
  ['一声', 'yi4声'],
  ['一灭', 'yi2灭'],
  ['一样', 'yi2样'],
  ['会不会', '会bu5会'],
  ['不要', 'bu2要'],
  ['先生', '先sheng5'],
]

// Keeps the voice's character while its pitch, melody, body size and length change.
const CHANGE_VOICE = `form Change
  sentence in
  sentence out
  real pitch
  real melody
  real size
  real length
endform
random_initializeWithSeedUnsafelyButPredictably (1)
Read from file: in$
Change gender: 60, 500, size, pitch, melody, length
Save as WAV file: out$
`

const folder = mkdtempSync(join(tmpdir(), 'voices-'))
try {
  const manifest = JSON.parse(readFileSync(manifestPath, 'utf8'))
  for (const voice of manifest.profiles) {
    const path = join(root, 'resources/default-voices/samples', voice.gender, `${voice.name}.mp3`)
    mkdirSync(dirname(path), { recursive: true })
    speak(voice, path)
    voice.sampleBlobHash = `sha256:${createHash('sha256').update(readFileSync(path)).digest('hex')}`
  }
  writeFileSync(manifestPath, `${JSON.stringify(manifest, null, 2)}\n`)
  execFileSync('npx', ['biome', 'format', '--write', manifestPath], { cwd: root, stdio: 'ignore' })
} finally {
  rmSync(folder, { recursive: true })
}

function speak({ name, previewText }, path) {
  const [synthesiser, pitch, melody, size, length, tone = 'anull'] = RECIPES[name]
  const [said, changed, script] = ['said.wav', 'changed.wav', 'change.praat'].map((file) => join(folder, file))
  if (ENGLISH_VOICES.includes(synthesiser)) {
    execFileSync('flite', ['-voice', synthesiser, '-t', previewText, '-o', said])
  } else {
    const spoken = SPOKEN.reduce((text, [written, sound]) => text.replaceAll(written, sound), previewText)
    execFileSync('espeak-ng', ['-v', `cmn-latn-pinyin+${synthesiser}`, '-a', '60', '-s', '150', '-w', said, spoken])
  }
  writeFileSync(script, CHANGE_VOICE)
  execFileSync('praat', ['--run', script, said, changed, pitch, melody, size, length].map(String))
  const finish = `${tone},silenceremove=start_periods=1:start_threshold=-50dB,loudnorm=I=-18:TP=-2,aresample=24000,apad=pad_dur=0.15`
  const encode = ['-ac', '1', '-c:a', 'libmp3lame', '-b:a', '56k', '-map_metadata', '-1', '-id3v2_version', '0', '-bitexact']
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-i', changed, '-af', finish, ...encode, path])
}
