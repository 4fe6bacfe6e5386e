/*
 * Pins down how the text of a prompt is coloured and which mentions in it become chips. Tables
 * pair a text with what must come out of it, read against one shared context of known names, files
 * and a folder. The case of the fenced code first waits for a language that is fetched on demand.
 * The chip case about projects fills the projects store, which lives outside of the test and keeps
 * what is put there.
 */
import { describe, expect, it, vi } from 'vitest'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import type { ComposerLanguageContext } from '../editor-types'
import { collectHighlightRanges } from './collect-ranges'
import { fenceLanguageForName } from './fence-languages'
import { widenToFences } from './fence-ranges'
import { mergeHighlightRanges } from './highlight-ranges'
import { buildMentionChips } from './mention-chips'

const context: ComposerLanguageContext = {
  inputMode: 'normal',
  folder: '/harbor',
  knownAgentNames: new Set(['review']),
  confirmedMentions: new Set(['docs/my notes', 'src/jobs/', 'app/(shop)']),
  knownSlashNames: new Set(['undo']),
  knownSkillNames: new Set(['deploy']),
  knownSnippetTriggers: new Set(['terse']),
  attachmentFilenames: ['shot.png'],
  pendingAttachmentFilenames: new Set(['new.png']),
}

/**
 * The ranges stay in the order in which they are collected, not sorted by place: the code inside
 * strong text comes after the closing marker, and the table fixes that too.
 */
const styled = (text: string) => collectHighlightRanges(text, context).map(({ start, end, style }) => `${style} ${text.slice(start, end)}`)

describe('styling', () => {
  // Three asterisks give strong and emphasis over the same stretch. A fence of four backticks is
  // not closed by three, and the line after its end is plain again.
  it.each([
    ['***a***', ['marker ***', 'strong a', 'emphasis a', 'marker ***']],
    ['__a `b`__', ['marker __', 'strong a `b`', 'marker __', 'code `b`']],
    ['*a **b** c*', ['marker *', 'emphasis a **b** c', 'marker *', 'marker **', 'strong b', 'marker **']],
    ['* item', ['listMarker *']],
    ['snake_case_name and 2 * 3 * 4 and a lone `', []],
    ['``a ` b``', ['code ``a ` b``']],
    ['[](x)', ['marker [', 'marker ](', 'linkUrl x', 'marker )']],
    [
      '#word\n####### seven\n## Two\n!!! Care\n> said',
      ['marker ##', 'heading Two', 'marker !!!', 'attention Care', 'marker >', 'blockquote said'],
    ],
    ['````\n```\n*a*\n````\nb', ['codeFence ````', 'codeFence ```', 'codeFence *a*', 'codeFence ````']],
    [
      '/undo $deploy #Terse [shot.png] [new.png] a/undo $other',
      ['mentionCommand /undo', 'mentionCommand $deploy', 'mentionSnippet #Terse', 'mentionFile [shot.png]'],
    ],
  ])('%j', (text, expected) => expect(styled(text)).toEqual(expected))

  it('colours a fence that is still open once its language is there', async () => {
    // The first question returns null and starts the fetch, so it is repeated until the language
    // is there, for ten seconds at most. The capitals show that case does not matter.
    await vi.waitFor(() => expect(fenceLanguageForName('TS')).not.toBeNull(), 10_000)
    const text = 'see\n```ts\nconst a = 1'
    const keyword = mergeHighlightRanges(text, collectHighlightRanges(text, context)).find(({ className }) => className.includes('keyword'))
    expect(text.slice(keyword?.start, keyword?.end)).toBe('const')
  })

  it.each([
    ['a\n```\nb\n«c»\n```\nd', '```\nb\nc\n```'],
    ['```\na\n```\n«b»\n```\nc', 'b'],
    ['```\na\n«```\nb\n~~~»\nc', '```\na\n```\nb\n~~~\nc'],
  ])('reads the lines in sight of %j together with the fences that they cut', (marked, expected) => {
    const text = marked.replace(/[«»]/g, '')
    // The opening mark, now taken out, had moved the closing one a place to the right, hence the
    // minus one.
    const { from, to } = widenToFences(text, { from: marked.indexOf('«'), to: marked.indexOf('»') - 1 })
    expect(text.slice(from, to)).toBe(expected)
  })

  // From 4 to 5 'first' has ended, so 'second' wins and 'bold' is added to it.
  it('merges by priority, then by order, and adds what is additive', () => {
    expect(
      mergeHighlightRanges('abcdef', [
        { start: 1, end: 4, style: 'link', className: 'first' },
        { start: 1, end: 5, style: 'link', className: 'second' },
        { start: 3, end: 4, style: 'link', className: 'top', priority: 99 },
        { start: 4, end: 9, style: 'strong', className: 'bold' },
      ]).map(({ end, className }) => [end, className]),
    ).toEqual([
      [1, ''],
      [3, 'first'],
      [4, 'top'],
      [5, 'second bold'],
      [6, 'bold'],
    ])
  })

  // Pieces such as '*a ' open something that nothing closes. A search to the end of the line for
  // each of them would grow with the square of the length.
  it.each(['[', '*a ', '`', '_', '@', ' ', '[a](', '#a'])('stays quick on a long line of %j', (piece) => {
    const began = performance.now()
    collectHighlightRanges(`x${piece.repeat(50_000 / piece.length)}`, context)
    expect(performance.now() - began).toBeLessThan(1000)
  })
})

describe('chips', () => {
  // A caret at 0 is never inside or behind a mention, so by default it hides none.
  const titles = (text: string, caret = 0) => buildMentionChips(text, context, caret).map(({ title }) => title)

  // '@/pier/a.ts' is outside of the folder and neither confirmed nor attached, so it stays text,
  // while '@/pier/shot.png' shares its base name with an attachment.
  it.each([
    ['ask @Review, then (@src/a.ts).', ['@Review', '@src/a.ts']],
    ['@docs/my notes and @src/jobs/ and @app/(shop)', ['@docs/my notes', '@src/jobs/', '@app/(shop)']],
    ['请看@src/a.ts。', ['@src/a.ts']],
    ['me@example.md @types/node @app.route @someone', []],
    ['@/pier/a.ts @/pier/shot.png @/harbor/a.ts', ['@/pier/shot.png', '@/harbor/a.ts']],
    ['/undo $deploy #terse [new.png] [shot.png](link)', ['$deploy', '#terse', 'new.png']],
  ])('%j', (text, expected) => expect(titles(text)).toEqual(expected))

  it('tells files of another project from those of its own', () => {
    useProjectsStore.setState({ projects: [{ id: 'l', path: '/projects/lantern', label: 'Lamp' }] })
    const paths = [
      'src/kit/a.ts',
      '/projects/lantern/a.ts',
      '/projects/lantern/kit/a.ts',
      '/projects/lantern/src/kit/a.ts',
      '/elsewhere/src/kit/a.ts',
    ]
    const text = paths.map((path) => `@${path}`).join(' ')
    // The paths are confirmed here because the absolute ones lie outside of '/harbor' and would
    // otherwise give no chip.
    const labels = buildMentionChips(text, { ...context, confirmedMentions: new Set(paths) }, 0).map(({ label }) => label)
    expect(labels).toEqual(['kit/a.ts', 'Lamp/a.ts', 'Lamp/kit/a.ts', 'Lamp/…/kit/a.ts', 'kit/a.ts'])
  })

  it('leaves a mention as text while the caret is at it, but never an attachment', () => {
    // The mention ends at 7: a caret at 7 still touches it, one at 8 does not.
    expect([titles('@review', 7), titles('@review ', 8), titles('[shot.png]', 10)]).toEqual([[], ['@review'], ['shot.png']])
  })

  it('shows a shell command as it is', () => {
    const shell = { ...context, inputMode: 'shell' as const }
    expect([collectHighlightRanges('*a* @review', shell), buildMentionChips('*a* @review', shell, 0)]).toEqual([[], []])
  })
})
