/*
 * Checks that the expression made from typed words finds them under other accents, quotes, joined
 * letters or spacing, and that the match is the text as it was written.
 */
import { expect, test } from 'vitest'
import { expressionOf } from './word-expression'

test.each([
  ["marta's", 'Ask Marta’s father.', 'Marta’s'],
  ['it’s “so”', 'Now IT\'S "SO"!', 'IT\'S "SO"'],
  ['soren', 'Near Sören', 'Sören'],
  ['SÖREN', 'Near Soren', 'Soren'],
  ['cafe\u0301 đa', 'Café Đà Nẵng', 'Café Đà'],
  ['résumés', 'My Re\u0301sume\u0301s.pdf', 'Re\u0301sume\u0301s'],
  ['i\u0307zmir', 'In İzmir', 'İzmir'],
  ['ёлка', 'Елка', 'Елка'],
  ['שלום', 'אז שָׁלוֹם', 'שָׁלוֹם'],
  ['محمد', 'السيد مُحَمَّد', 'مُحَمَّد'],
  ['اظهار', 'إظهار', 'إظهار'],
  ['צה"ל', 'של צה״ל', 'צה״ל'],
  ['Coeur', 'Mon cœur', 'cœur'],
  ['Noel', 'Joyeux Noël', 'Noël'],
  ['straße', 'Strasse', 'Strasse'],
  ['strasse', 'Straße', 'Straße'],
  ['old pier', 'The old\npier', 'old\npier'],
  ['nº', 'Track nº 5', 'nº'],
  ['ＡＰＩ', 'The ＡＰＩ', 'ＡＰＩ'],
  ['(a.b)?', 'axb (a.b)?', '(a.b)?'],
  ['か', 'が', undefined],
])('%j finds in %j what is %j', (typed, written, found) => {
  // Letter case is left to the `i` flag. Without a match `exec` gives null, which `?.` turns into
  // the `undefined` of the last row.
  expect(new RegExp(expressionOf(typed), 'iu').exec(written)?.[0]).toBe(found)
})
