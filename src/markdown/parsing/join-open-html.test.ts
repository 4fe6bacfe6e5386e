/*
 * Runs the segmenter and the joiner together and compares the pieces of text that the resulting
 * positions cut out. Fingerprints are not compared.
 */
import { expect, test } from 'vitest'
import { joinOpenHtml } from './join-open-html'
import { segmentMarkdown } from './segment-markdown'

test.each([
  [
    'stays together until it is closed',
    '<div align="center">\n\n# A\n\n<b>x</b>\n\n</div>\n\nB',
    ['<div align="center">\n\n# A\n\n<b>x</b>\n\n</div>', 'B'],
  ],
  ['that the browser ends by itself joins nothing', '<p align="center">\n\nA\n\n<br>\n\nB', ['<p align="center">', 'A', '<br>', 'B']],
  ['in code is code', '```\n<div>\n```\n\n`<div>`\n\nB', ['```\n<div>\n```', '`<div>`', 'B']],
  ['that nobody closes takes the rest', 'A\n\n<table>\n\nB\n\nC', ['A', '<table>\n\nB\n\nC']],
])('HTML %s', (_name, text, blocks) => {
  const segmentation = segmentMarkdown(text)
  // Any other kind of segmentation gives an empty list, so the case fails instead of passing
  // unnoticed.
  const segments = segmentation?.kind === 'blocks' ? joinOpenHtml(text, segmentation.segments) : []
  expect(segments.map(({ start, end }) => text.slice(start, end).trim())).toEqual(blocks)
})
