/*
 * Feeds made-up microphone samples through the cutter and checks that length, pitch and range
 * survive the change of rate.
 */
import { expect, it } from 'vitest'
import { SpeechCutter } from './speech-cutter'

const hum = (seconds: number, rate: number) =>
  Float32Array.from({ length: seconds * rate }, (_, index) => Math.sin((index / rate) * 2 * Math.PI * 200))

function cut(samples: Float32Array, rate: number, block: number): number[] {
  const cutter = new SpeechCutter(rate)
  const speech: number[] = []
  for (let start = 0; start < samples.length; start += block) {
    for (const segment of cutter.add(samples.subarray(start, start + block))) speech.push(...segment)
  }
  // The last segment is seldom full, so it has to be fetched separately.
  return [...speech, ...cutter.rest()]
}

it.each([8_000, 16_000, 44_100, 48_000, 96_000])('keeps the time and the tone of a microphone with %i samples a second', (rate) => {
  const samples = hum(2, rate)
  const speech = cut(samples, rate, 128)
  expect(Math.abs(speech.length - 32_000)).toBeLessThanOrEqual(1)
  // The size of the blocks must not matter, since sums carry over between them.
  expect(speech).toEqual(cut(samples, rate, samples.length))
  const crossings = speech.filter((value, index) => index > 0 && value >= 0 && speech[index - 1]! < 0)
  // A tone of 200 Hz rises through zero 400 times in two seconds.
  expect(Math.abs(crossings.length - 400)).toBeLessThanOrEqual(1)
})

it('cuts off what is too loud', () => {
  expect(cut(Float32Array.of(0, 1.5, -1.5), 16_000, 3)).toEqual([0, 32767, -32767])
})
