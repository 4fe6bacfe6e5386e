/*
 * Checks how delimited text is split into records, what is counted beyond the row cap, and which
 * delimiter is found. The cases for reading pass the comma themselves, so they don't depend on the
 * detection.
 */
import { expect, it } from 'vitest'
import { findDelimiter, parseDelimitedText } from './parse-delimited-text'

it.each<[name: string, text: string, records: string[][]]>([
  [
    'a byte order mark and both line ends',
    '\uFEFFa,b\r\n1,2\r3,4\n',
    [
      ['a', 'b'],
      ['1', '2'],
      ['3', '4'],
    ],
  ],
  ['empty lines, and lines that only look empty', 'a\n\n,\n""\n\n', [['a'], ['', ''], ['']]],
  ['quotes around everything', '"a,1","line\nbreak","say ""hi"""\n', [['a,1', 'line\nbreak', 'say "hi"']]],
  ['inches', 'TV,24",27",199', [['TV', '24"', '27"', '199']]],
  ['quotes within a field', 'a"b,c"d,e', [['ab,cd', 'e']]],
  [
    'inches, and a quote behind a blank',
    'a,5" steel\nb, "two\nlines"',
    [
      ['a', '5" steel'],
      ['b', ' two\nlines'],
    ],
  ],
  ['a quote that never ends', 'a,"b\nc', [['a', 'b\nc']]],
  ['a quote that ends with the text', 'a\n"', [['a'], ['']]],
  ['an empty text', '', []],
])('reads %s', (_name, text, records) => {
  const { header, rows, totalRows } = parseDelimitedText(text, ',')
  // A text without records still gets an empty header, hence [[]] in place of an empty list.
  expect([header, ...rows]).toEqual(records.length > 0 ? records : [[]])
  expect(totalRows).toBe(Math.max(0, records.length - 1))
})

// The default cap keeps 2,000 of the 2,500 rows, and as they are numbered from 0, the last one is
// 1999. The column count comes from the rows, which are wider than the header.
it('counts what it does not keep', () => {
  const text = ['name\tsize', ...Array.from({ length: 2_500 }, (_, row) => `${row}\t1\t2`)].join('\n')
  const table = parseDelimitedText(text, '\t')
  expect(table).toMatchObject({ header: ['name', 'size'], totalRows: 2_500, columnCount: 3, truncated: true })
  expect(table.rows).toHaveLength(2_000)
  expect(table.rows.at(-1)?.[0]).toBe('1999')
})

// In the case with Colours, the comma parts three lines alike and rates 1 + 2 + 3 = 6, the
// semicolon only the last two, 1 + 2 = 3.
it.each([
  ['name,price\n"a",1', ','],
  ['Name;Preis\nLampe;1,50', ';'],
  ['"one, two, three";b\n', ';'],
  ['a\tb, c\td', '\t'],
  ['alone', ','],
  ['Tabelle: 12411-0001\nBevölkerung: Deutschland, Stichtag\n\nStichtag;Bevölkerung;Veränderung\n31.12.2022;84358845;1,3', ';'],
  ['Umsatz, netto;Menge\n1250,50;3', ';'],
  ['Name,Colours\nLamp,red;green\nBuoy,red;white', ','],
  ['id,comment\n1,well, yes\n2,no, thanks, never; or later\n3,fine', ','],
])('the fields of %j are parted by %j', (text, delimiter) => {
  expect(findDelimiter(text)).toBe(delimiter)
})
