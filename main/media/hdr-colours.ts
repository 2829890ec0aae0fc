import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** How a video's numbers stand for light, as ffmpeg calls it. Phones film in the first of them. */
export const HDR_TRANSFERS = ['arib-std-b67', 'smpte2084'] as const
export type HdrTransfer = (typeof HDR_TRANSFERS)[number]

/** Of white paper, and of the brightest lights that most recordings have, in candelas per square metre. */
const WHITE = 203
const PEAK = 1000
/** What Chromium leaves of the light of white paper, so that brighter things still differ. The film is to look like its preview. */
const SHOWN_WHITE = 0.49
/** Steps of each colour in the table. */
const STEPS = 33

/** The filter that gives BT.2020 pictures the colours of an ordinary screen, as RGB. The folder takes its table. */
export async function writeHdrFilter(transfer: HdrTransfer, folder: string): Promise<string> {
  const path = join(folder, `${transfer}.cube`)
  await writeFile(path, buildColourTable(transfer))
  return `scale=in_color_matrix=bt2020:out_range=pc,format=gbrp16,lut3d=${escapeFilterValue(path)}`
}

function buildColourTable(transfer: HdrTransfer): string {
  const levels = Array.from({ length: STEPS }, (_, step) => step / (STEPS - 1))
  const rows = levels.flatMap((blue) =>
    levels.flatMap((green) =>
      levels.map((red) =>
        toShownColour([red, green, blue], transfer)
          .map((level) => level.toFixed(5))
          .join(' '),
      ),
    ),
  )
  return [`LUT_3D_SIZE ${STEPS}`, ...rows, ''].join('\n')
}

type Colour = [red: number, green: number, blue: number]

function toShownColour(signal: Colour, transfer: HdrTransfer): Colour {
  const light = transfer === 'smpte2084' ? (signal.map(pqLight) as Colour) : hlgLight(signal)
  const [red, green, blue] = light.map((level) => level / WHITE) as Colour
  const brightest = Math.max(red, green, blue)
  // All three by the same factor, or bright colours would change their hue.
  const gain = brightest > 1 ? (SHOWN_WHITE + (1 - SHOWN_WHITE) * (Math.log(brightest) / Math.log(PEAK / WHITE))) / brightest : SHOWN_WHITE
  return [
    1.6605 * red - 0.5876 * green - 0.0728 * blue,
    -0.1246 * red + 1.1329 * green - 0.0083 * blue,
    -0.0182 * red - 0.1006 * green + 1.1187 * blue,
  ].map((level) => toSignal(Math.min(1, Math.max(0, level * gain)))) as Colour
}

/** SMPTE ST 2084. */
function pqLight(signal: number): number {
  const power = signal ** (1 / 78.84375)
  return 10_000 * (Math.max(0, power - 0.8359375) / (18.8515625 - 18.6875 * power)) ** (1 / 0.1593017578125)
}

/** ITU-R BT.2100, on a screen that reaches the peak. */
function hlgLight(signal: Colour): Colour {
  const scene = signal.map((level) => (level <= 0.5 ? level ** 2 / 3 : (Math.exp((level - 0.55991073) / 0.17883277) + 0.28466892) / 12))
  const [red, green, blue] = scene as Colour
  const brightness = 0.2627 * red + 0.678 * green + 0.0593 * blue
  return scene.map((level) => PEAK * level * brightness ** 0.2) as Colour
}

/** As screens show BT.709. */
const toSignal = (light: number) => (light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055)

/** Read twice: as part of the graph, then as the filter's option. */
const escapeFilterValue = (value: string) =>
  value
    .replaceAll('\\', '/')
    .replaceAll(/[':]/g, String.raw`\$&`)
    .replaceAll(/[\\'[\],;]/g, String.raw`\$&`)
