import { renameSync, writeFileSync } from 'node:fs'

// A recording that tells what of it arrived: every number is a sound of its own height, half a second after the one before.

const rate = 48_000
const soundTime = 0.25
const [lowest, step] = [350, 1.04]
/** Said first, and not counted: the page is still opening the microphone, and the browser finding out how loud it is. */
const prelude = [-4, -4, -4, -4]

export function recordNumbers(path: string, count: number): void {
  const numbers = [...prelude, ...Array.from({ length: count }, (_, index) => index + 1)]
  const samples = new Int16Array(rate * (1 + numbers.length / 2))
  for (const [place, number] of numbers.entries()) {
    const start = rate * (0.5 + place / 2)
    for (let index = 0; index < rate * soundTime; index += 1) {
      samples[start + index] = 12_000 * Math.sin((2 * Math.PI * lowest * step ** number * index) / rate)
    }
  }
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt32LE(0x10001, 20)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * 2, 28)
  header.writeUInt32LE(0x100002, 32)
  header.write('data', 36)
  header.writeUInt32LE(samples.byteLength, 40)
  // Other tests may be listening to it in this moment: they must find it whole.
  const draft = `${path}.${process.pid}`
  writeFileSync(draft, Buffer.concat([header, Buffer.from(samples.buffer)]))
  renameSync(draft, path)
}

/** "1 2 3", from 16,000 samples a second. On a busy machine the browser itself puts moments of silence into a sound: they don't count. */
export function hearNumbers(samples: Int16Array): string {
  const numbers: number[] = []
  const quiet = 600
  const longestTear = 2_000
  let start = -1
  let lastLoud = 0
  let crossings: number[] = []
  const end = () => {
    // A sound that was cut off at the edge has its number, too, once it is long enough to be told.
    if (start >= 0 && crossings.length > 20) {
      // The edges of a sound are blurred.
      const middle = crossings.slice(crossings.length >> 2, -(crossings.length >> 2))
      const waves = middle
        .slice(1)
        .map((crossing, index) => crossing - middle[index]!)
        .toSorted((one, other) => one - other)
      const usual = waves[waves.length >> 1]!
      const whole = waves.filter((wave) => Math.abs(wave - usual) < 1 + usual / 4)
      const pitch = (whole.length * 16_000) / whole.reduce((sum, wave) => sum + wave, 0)
      numbers.push(Math.round(Math.log(pitch / lowest) / Math.log(step)))
    }
    start = -1
    crossings = []
  }
  for (let index = 1; index < samples.length; index += 1) {
    if (Math.abs(samples[index]!) > quiet) {
      if (start < 0) start = index
      lastLoud = index
    }
    if (start >= 0 && index - lastLoud > longestTear) end()
    if (start >= 0 && samples[index - 1]! < 0 && samples[index]! >= 0) crossings.push(index)
  }
  end()
  return numbers.filter((number) => number > 0).join(' ')
}
