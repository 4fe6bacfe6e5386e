/*
 * Checks the text handling behind pages, without rendering any. The cases cover where the injected
 * block lands in a document, how theme values and answers are kept inside their elements, which
 * picture paths are found and replaced, and which posted messages are understood.
 */
import { describe, expect, it } from 'vitest'
import { buildHtmlRenderDocument, buildThemeStyleText } from './page-document'
import { collectImageSources, inlineImages } from './page-images'
import { parseHtmlRenderMessage } from './page-messages'

/**
 * The value must lose its brace and angle brackets and come out as `red/style`. The second name
 * has a capital, so its entry must vanish.
 */
const theme = { appearance: 'dark', variables: { '--a': 'red}</style>', '--Bad': 'x' } } as const

describe('the document of a page', () => {
  // The greedy match runs from the theme style to the end of the last injected script, so
  // everything between shrinks to one star.
  const outline = (html: string) => buildHtmlRenderDocument(html, theme).replace(/<style id="mv.*\}\)\(\)<\/script>/s, '*')
  const metas = '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">'

  // In order: no anchor tag at all, a doctype only, an `html` tag after a commented-out head, and
  // a real head whose own charset and viewport keep ours out.
  it.each([
    ['<header>a</header>', `<!doctype html><head>${metas}*</head><header>a</header>`],
    [' <!DOCTYPE html>a', ` <!DOCTYPE html><head>${metas}*</head>a`],
    ['<!-- <head> --><html lang="en">$&', `<!-- <head> --><html lang="en"><head>${metas}*</head>$&`],
    ['<HEAD><meta charset=utf-8><meta name=viewport>', '<HEAD>*<meta charset=utf-8><meta name=viewport>'],
  ])('begins %j with our block', (html, built) => expect(outline(html)).toBe(built))

  it('lets neither a theme nor an answer end its element', () => {
    expect(buildThemeStyleText(theme)).toMatch(/^:root\{color-scheme:dark;--a:red\/style;\}/)
    const built = buildHtmlRenderDocument('', theme, { answerState: { waiting: false, answer: '</script><script>alert(1)' } })
    expect(built).not.toContain('<script>alert')
  })
})

it('writes pictures of the workspace into a page, and leaves all else', () => {
  // The `alt` repeats the path to prove that only the `src` changes. The remote picture and the
  // script must not be collected; `gone.gif` is collected but has no data, so it stays as written.
  const html =
    `<img src="a b.png" alt="a b.png"><img src='https://x/b.png'><i style="background:url(/c.JPG)">` +
    `<script src=d.js></script><img src=gone.gif>`
  expect(collectImageSources(html)).toEqual(['a b.png', '/c.JPG', 'gone.gif'])
  const inlined = inlineImages(
    html,
    new Map([
      ['a b.png', 'data:A'],
      ['/c.JPG', 'data:C'],
    ]),
  )
  expect(inlined).toBe(html.replace('src="a b.png"', 'src="data:A"').replace('/c.JPG', 'data:C'))
})

/**
 * Alt alone makes no shortcut, so this chord is refused until a row overrides it.
 */
const key = { type: 'mv-key', key: 'k', code: 'KeyK', metaKey: false, ctrlKey: false, shiftKey: false, altKey: true, repeat: false }

it.each([
  [
    { type: 'mv-submit', id: 1, params: { content: [{ text: ' a' }, { text: 'b ' }] } },
    { kind: 'submit', id: 1, submission: { summary: 'a\nb', data: null } },
  ],
  [
    { type: 'mv-open-link', url: 'http://localhost:3000/' },
    { kind: 'open-link', url: 'http://localhost:3000/' },
  ],
  [{ type: 'mv-open-link', url: 'javascript:alert(1)' }, null],
  [{ type: 'mv-size', height: Number.NaN }, null],
  [key, null],
  [{ ...key, key: 'Escape', altKey: false }, { kind: 'escape' }],
  ['mv-size', null],
])('understands %j', (data, message) => expect(parseHtmlRenderMessage(data)).toEqual(message))
